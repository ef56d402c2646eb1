// NDI: the button, and the dialog with the name, picture and size of what it sends.

import { addTexts, t } from '../../shared/i18n.js';
import { $, fillSelect, setDisabled, setHidden, setText, when } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { fillSources, sizeChoices } from './cast-quality.js';
import { answering, castDialogs, castInfo, ndiSends, onCast, openCast, saveCast } from './recording.js';

async function toggleNdi() {
  onCast(await answering($('btnNdi'), call('cast_ndi', { on: !ndiSends().length })));
}

function drawRunning() {
  for (const id of ['ndiSource', 'ndiSize']) setDisabled($(id), ndiSends().length);
  setHidden($('ndiHeld'), !ndiSends().length);
}

function openNdi() {
  const { config, ndi, ndiInfo } = castInfo, size = config.ndiWidth + 'x' + config.ndiHeight;
  $('ndiName').value = config.ndiName;
  fillSources($('ndiSource'), config.ndiSource || 'pgm:0');
  fillSelect($('ndiSize'), sizeChoices(size), size);
  setText($('ndiNote'), ndi ?? t('cast.ndiUsing', { info: ndiInfo ?? 'NDI' }));
  drawRunning();
  openDialog('dlgCastNdi').then(async answer => {
    if (answer !== 'ok') return;
    const [ndiWidth, ndiHeight] = $('ndiSize').value.split('x').map(Number);
    const ndiName = $('ndiName').value.trim();
    await saveCast({ ...castInfo.config, ndiName, ndiSource: $('ndiSource').value, ndiWidth, ndiHeight });
  });
}

when('start', () => {
  castDialogs.ndi = openNdi;
  $('btnNdi').onclick = toggleNdi;
  $('btnNdiSet').onclick = () => openCast('ndi');
});
when('cast', () => $('dlgCastNdi').open && drawRunning());

addDialog('dlgCastNdi', { title: 'cast.cfg.ndi', ok: 'settings.apply' }, `
  <div class="body form">
    <label class="field"><span data-i18n="cast.ndiName"></span><input id="ndiName" type="text" maxlength="60"
        placeholder="Zuno"></label>
    <label class="field"><span data-i18n="cast.source"></span><select id="ndiSource"></select></label>
    <label class="field"><span data-i18n="cast.size"></span><select id="ndiSize"></select></label>
    <p id="ndiHeld" class="note" data-i18n="cast.ndiHeld"></p>
    <p id="ndiNote" class="note"></p>
  </div>
`);

addTexts({
  'cast.ndi.title': ['Send Program by NDI, or stop it', 'Gửi Program qua NDI, hoặc dừng'],
  'cast.cfg.ndi': ['NDI settings', 'Cài đặt NDI'],
  'cast.ndiName': ['Name in the network', 'Tên trong mạng'],
  'cast.ndiHeld': ['Source and size can be changed while NDI is off.', 'Đổi được nguồn và kích thước khi NDI đang tắt.'],
  'cast.ndiUsing': ['NDI library: {info}', 'Thư viện NDI: {info}'],
});
