// A presenter before a green screen is put into a studio, in several shots.

import { addTexts, t } from '../../shared/i18n.js';
import { $, fillSelect, inputChoices, S, setDisabled, when } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { isAudioFile } from './input-look.js';

// Those of some kinds that can be a layer.
let layersOf = kinds => S.show.cues
  .map((cue, i) => [cue, i + 1 + '. ' + cue.displayName])
  .filter(([cue]) => kinds.includes(cue.kind) && !cue.layers && !cue.inputLayers?.length && !cue.title && !isAudioFile(cue))
  .map(([cue, name]) => [cue.id, name]);

async function openVirtualSet() {
  const cameras = layersOf(['Camera', 'Stream', 'Video']);
  fillSelect($('vsetCamera'), cameras.length ? cameras : [['', t('vset.noCamera')]], cameras[0]?.[0] ?? '');
  fillSelect($('vsetScreen'), [['', t('vset.noScreen')], ...layersOf(['Image', 'Pdf', 'Video', 'Camera', 'Stream'])], '');
  $('vsetBackground').value = '';
  $('vsetKey').value = '#00ff00';
  $('vsetName').value = 'Virtual set';
  setDisabled($('dlgVsetOk'), !cameras.length);
  if (await openDialog('dlgVset') !== 'ok' || !$('vsetCamera').value) return;
  await call('vset_create', {
    camera: $('vsetCamera').value,
    screen: $('vsetScreen').value || null,
    background: $('vsetBackground').value.trim() || null,
    name: $('vsetName').value.trim(),
    key: $('vsetKey').value,
  });
}

when('start', () => {
  $('vsetBrowse').onclick = async () => {
    const [file] = await pickFiles({
      filters: [{ name: t('vset.background'), extensions: ['png', 'jpg', 'jpeg', 'webp'] }],
      multiple: false,
    });
    if (file) $('vsetBackground').value = file;
  };
});

inputChoices.push({ value: 'addVset', text: 'vset', icon: 'camera', open: openVirtualSet });

addDialog('dlgVset', { title: 'ai2.vset', ok: 'canva.add' }, `
  <div class="body form">
    <label class="field"><span data-i18n="vset.camera"></span><select id="vsetCamera"></select></label>
    <label class="field"><span data-i18n="vset.screen"></span><select id="vsetScreen"></select></label>
    <div class="field"><span data-i18n="vset.background"></span><div class="row"><input id="vsetBackground" type="text"
        spellcheck="false" data-i18n-placeholder="vset.studio"><button type="button" id="vsetBrowse"
        data-i18n="common.browse"></button></div></div>
    <label class="field"><span data-i18n="vset.key"></span><span class="row"><input id="vsetKey" type="color">
      <span class="note" data-i18n="vset.keyNote"></span></span></label>
    <label class="field"><span data-i18n="field.displayName"></span><input id="vsetName" type="text"
        spellcheck="false"></label>
    <p class="note" data-i18n="vset.note"></p>
  </div>
`);

addTexts({
  'ai2.vset': ['Virtual set', 'Trường quay ảo'],
  'ai2.vset.d': ['A presenter before a green screen, put into a studio', 'Đưa người dẫn trước phông xanh vào trường quay'],
  'vset.camera': ['Presenter before the green screen', 'Người dẫn trước phông xanh'],
  'vset.noCamera': ['(add a camera first)', '(hãy thêm camera trước)'],
  'vset.screen': ['On the screen behind', 'Trên màn hình phía sau'],
  'vset.noScreen': ['(none)', '(không có)'],
  'vset.background': ['Background picture', 'Ảnh nền'],
  'vset.studio': ['built-in studio backdrop', 'phông trường quay có sẵn'],
  'vset.key': ['Colour to remove', 'Màu cần tách'],
  'vset.keyNote': [
    'Choose the colour that the cloth has in the picture: no real cloth is pure green.',
    'Hãy chọn đúng màu của phông trong hình: không phông thật nào xanh thuần.',
  ],
  'vset.note': [
    'Makes an input for each shot: wide, close and, with a screen, the screen. Adjust them like any Multi View.',
    'Tạo một input cho mỗi góc: toàn cảnh, cận cảnh và, khi có màn hình, góc màn hình. Chỉnh như mọi Multi View.',
  ],
});
