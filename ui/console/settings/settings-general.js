// Settings, General. The language is applied at once, the rest on Apply.

import { addTexts, I18N, setLanguage, t } from '../../shared/i18n.js';
import { $, clampInt, S, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { drawAll } from '../common/state.js';
import { openCast } from '../cast/recording.js';
import { dropPreviewPicture } from '../program/buses.js';
import { previewPlayer } from '../program/preview-player.js';
import { checkForUpdate } from '../program/updates.js';
import { addSettingsTab } from './settings.js';

async function switchLanguage(lang) {
  const applied = await call('set_language', { lang }).catch(() => I18N.lang);
  applyLanguage(applied || lang);
  invoke('recheck', {}).catch(() => {});  // its remarks on the inputs are written in the language of the time
}

// All texts of the page anew, in another language.
function applyLanguage(lang) {
  const before = I18N.lang;
  setLanguage(lang);
  S.settings.language = I18N.lang;
  if (!S.ready || before === I18N.lang) return;
  if (!previewPlayer()) dropPreviewPicture();  // a video keeps the place it was sought to
  drawAll();
}

async function applyGeneral() {
  const on = $('setSwap').checked;
  await call('set_swap', { on });
  S.settings.swapOnTake = on;
  const auto = $('setPptAuto').checked, hangSecs = clampInt($('setPptHang').value, 3, 120, 8);
  if (auto === S.settings.pptAutoRecover && hangSecs === S.settings.pptHangSecs) return;
  await call('set_recovery', { auto, hangSecs });
  Object.assign(S.settings, { pptAutoRecover: auto, pptHangSecs: hangSecs });
}

addSettingsTab('general', 'set.tab.general', {
  open() {
    $('selLang').value = I18N.lang;
    $('setVersion').textContent = t('upd.current', { v: S.update?.current ?? '' });
    $('setSwap').checked = S.settings.swapOnTake ?? true;
    $('setPptAuto').checked = S.settings.pptAutoRecover ?? true;
    $('setPptHang').value = S.settings.pptHangSecs ?? 8;
  },
  apply: applyGeneral,
}, `
  <label class="field"><span data-i18n="settings.language"></span><select id="selLang"><option
      value="en">English</option><option value="vi">Tiếng Việt</option></select></label>
  <div class="field"><span id="setVersion"></span><button type="button" id="setUpdate" data-i18n="upd.check"></button></div>
  <label class="check"><input id="setSwap" type="checkbox"><span data-i18n="settings.swapOnTake"></span></label>
  <label class="check"><input id="setPptAuto" type="checkbox"><span data-i18n="settings.pptAutoRecover"></span></label>
  <label class="field"><span data-i18n="settings.pptHangSecs"></span><input id="setPptHang" type="number" min="3"
      max="120"></label>
  <div class="field"><span data-i18n="cast.cfg.rec"></span><button type="button" id="setRec"
      data-i18n="cast.cfg.recBtn"></button></div>
  <div class="field"><span data-i18n="cast.cfg.stream"></span><button type="button" id="setStream"
      data-i18n="cast.cfg.streamBtn"></button></div>
  <div class="field"><span data-i18n="cast.cfg.ndi"></span><button type="button" id="setNdi"
      data-i18n="cast.cfg.ndiBtn"></button></div>
`);

when('start', () => {
  $('setUpdate').onclick = checkForUpdate;
  $('selLang').onchange = event => switchLanguage(event.target.value);
  for (const [button, kind] of [['setRec', 'rec'], ['setStream', 'stream'], ['setNdi', 'ndi']]) {
    $(button).onclick = () => {
      $('dlgSettings').close('cancel');
      openCast(kind);
    };
  }
  listen('lang', payload => applyLanguage(typeof payload === 'string' ? payload : payload?.lang));
});

addTexts({
  'cast.cfg.recBtn': ['Recording…', 'Ghi hình…'],
  'cast.cfg.streamBtn': ['Streaming…', 'Phát trực tiếp…'],
  'cast.cfg.ndiBtn': ['NDI…', 'NDI…'],
  'settings.language': ['Language / Ngôn ngữ', 'Language / Ngôn ngữ'],
  'settings.swapOnTake': ['After CUT / FADE: swap Preview and Program', 'Sau CUT / FADE: hoán đổi Preview và Program'],
  'settings.pptAutoRecover': [
    'Restart a stuck PowerPoint show by itself',
    'Tự khởi động lại slide show PowerPoint bị treo',
  ],
  'settings.pptHangSecs': ['… after it has not answered for (seconds)', '… sau khi không phản hồi (giây)'],
  'set.tab.general': ['General', 'Chung'],
});
