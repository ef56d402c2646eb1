// The recorders' settings: what is recorded, how, and where to.

import { addTexts, t } from '../../shared/i18n.js';
import {
  $, choose, clampInt, debounce, el, fillSelect, setClass, setDisabled, setHidden, setText, setTitle, when,
} from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { fillQuality, fillSources, presetChoices, presetOf, readQuality, takePreset } from './cast-quality.js';
import { castDialogs, castInfo, holdsCapture, openCast, recordings, saveCast } from './recording.js';

let openRecorder = 0;
let draft = null;  // the settings as the open dialog has them

function openRecorders() {
  openRecorder = 0;
  draft = structuredClone(castInfo.config);
  fillRecorder();
  openDialog('dlgCastRec').then(async answer => {
    if (answer !== 'ok') return;
    readRecorder();
    await saveCast(draft);
  });
}

function recorderRuns(index) { return recordings().some(output => output.id === 'record:' + (index + 1)); }

// Runs on every report of a recording: the tabs stay the same elements, so that no click or focus is lost.
function drawRecorderTabs() {
  const { recorders } = draft, tabs = $('recTabs');
  while (tabs.children.length < recorders.length) {
    const i = tabs.children.length;
    const open = () => { readRecorder(); openRecorder = i; fillRecorder(); };
    tabs.append(el('button', { role: 'tab', onclick: open }, el('i', { class: 'dot' }), el('span')));
  }
  recorders.forEach(({ enabled }, i) => {
    const tab = tabs.children[i], status = recordings().find(output => output.id === 'record:' + (i + 1));
    setClass(tab, 'on', i === openRecorder);
    tab.firstChild.style.background = !status
      ? enabled ? '' : 'transparent'
      : status.state === 'live' ? 'var(--pvw)' : 'var(--warn)';
    setText(tab.lastChild, t(i ? 'cast.rec2' : 'cast.rec1'));
  });
  for (const id of ['recSource', 'recFormat', 'recPreset']) setDisabled($(id), recorderRuns(openRecorder));
  for (const field of $('recQuality').querySelectorAll('input, select')) setDisabled(field, recorderRuns(openRecorder));
  for (const id of ['castFps', 'castAudio']) {
    setDisabled($(id), holdsCapture());
    setTitle($(id), holdsCapture() ? t('cast.held') : '');
  }
}

function fillRecorder() {
  const recorder = draft.recorders[openRecorder], { quality } = recorder;
  setHidden($('recOnRow'), openRecorder === 0);
  $('recOn').checked = recorder.enabled;
  fillSources($('recSource'), recorder.source || 'pgm:0');
  choose($('recFormat'), recorder.format);
  fillQuality($('recQuality'), quality, showPreset);
  $('recFolder').value = recorder.folder;
  $('recFolder').placeholder = castInfo.recordDir;
  $('recFolder2').value = recorder.folder2;
  $('recPattern').value = recorder.namePattern;
  $('recSplitMin').value = recorder.splitMinutes;
  $('recSplitMb').value = recorder.splitMb;
  $('recTracks').checked = recorder.multitrack;
  choose($('castFps'), draft.fps);
  choose($('castAudio'), draft.audio);
  fillSelect($('recPreset'), presetChoices());
  showPreset();
  drawRecorderTabs();
  previewFileName();
}

function showPreset() {
  $('recPreset').value = presetOf(readQuality($('recQuality')), Number($('castFps').value));
}

function choosePreset() {
  if (!takePreset($('recQuality'), $('recPreset').value)) $('recMore').open = true;
}

function readRecorder() {
  const recorder = draft.recorders[openRecorder];
  Object.assign(recorder, {
    enabled: openRecorder === 0 || $('recOn').checked,
    source: $('recSource').value,
    format: $('recFormat').value,
    quality: { ...recorder.quality, ...readQuality($('recQuality')) },
    folder: $('recFolder').value.trim(),
    folder2: $('recFolder2').value.trim(),
    namePattern: $('recPattern').value.trim() || 'Zuno_{date}_{time}',
    splitMinutes: clampInt($('recSplitMin').value, 0, 1440, 0),
    splitMb: clampInt($('recSplitMb').value, 0, 1000000, 0),
    multitrack: $('recTracks').checked,
  });
  draft.fps = Number($('castFps').value);
  draft.audio = $('castAudio').value;
}

let previewFileName = debounce(120, async () => {
  const name = await invoke('cast_name_preview', {
    pattern: $('recPattern').value,
    source: $('recSource').value,
    format: $('recFormat').value,
  }).catch(() => '');
  $('recNamePreview').textContent = name && '→ ' + name;
});

when('start', () => {
  castDialogs.rec = openRecorders;
  $('btnRecSet').onclick = () => openCast('rec');
  $('recPreset').onchange = choosePreset;
  $('castFps').onchange = showPreset;
  for (const id of ['recPattern', 'recSource', 'recFormat']) $(id).addEventListener('input', previewFileName);
  for (const [button, field] of [['recBrowse', 'recFolder'], ['recBrowse2', 'recFolder2']]) {
    $(button).onclick = async () => {
      const folder = await pickFolder({ title: t('cast.folder') });
      if (folder) $(field).value = folder;
    };
  }
  $('recOpen').onclick = () => call('cast_open_folder', { n: openRecorder + 1 });
});
when('cast', () => $('dlgCastRec').open && drawRecorderTabs());

addDialog('dlgCastRec', { title: 'cast.cfg.rec', ok: 'settings.apply' }, `
  <div class="tabs" role="tablist" id="recTabs"></div>
  <div class="body form" id="recForm">
    <label class="check" id="recOnRow"><input id="recOn" type="checkbox"><span data-i18n="cast.rec2On"></span></label>
    <label class="field"><span data-i18n="cast.source"></span><select id="recSource"></select></label>
    <label class="field"><span data-i18n="cast.format"></span><select id="recFormat">
      <option value="mp4">MP4 (H.264 / AAC)</option><option value="mov">MOV</option><option
          value="mkv">MKV</option><option value="ts">MPEG-TS</option><option
          value="avi">AVI (Motion JPEG / PCM)</option><option value="proreshq">MOV (ProRes 422 HQ)</option><option
          value="prores">MOV (ProRes 422)</option><option value="proreslt">MOV (ProRes 422 LT)</option><option
          value="proresproxy">MOV (ProRes 422 Proxy)</option></select></label>
    <label class="field"><span data-i18n="cast.preset"></span><select id="recPreset"></select></label>
    <label class="check"><input id="recTracks" type="checkbox"><span data-i18n="cast.tracks"></span></label>
    <details id="recMore"><summary data-i18n="cast.more"></summary>
      <div class="form pairs" id="recQuality"></div></details>
    <div class="field"><span data-i18n="cast.folder"></span><div class="row"><input id="recFolder" type="text">
      <button type="button" id="recBrowse" data-i18n="common.browse"></button><button type="button" id="recOpen"
          data-i18n="cast.open"></button></div></div>
    <div class="field"><span data-i18n="cast.folder2"></span><div class="row"><input id="recFolder2" type="text"
        data-i18n-placeholder="cast.folder2Ph">
      <button type="button" id="recBrowse2" data-i18n="common.browse"></button></div></div>
    <div class="field"><span data-i18n="cast.pattern"></span><div class="stack"><input id="recPattern" type="text"
        spellcheck="false" data-i18n-title="cast.patternHelp">
      <output id="recNamePreview" class="note path"></output></div></div>
    <div class="field"><span data-i18n="cast.split"></span><div class="row">
      <label class="unit"><input id="recSplitMin" type="number" min="0" max="1440"><span
          data-i18n="cast.splitMin"></span></label>
      <label class="unit"><input id="recSplitMb" type="number" min="0" max="1000000" step="100"><span
          data-i18n="cast.splitMb"></span></label></div></div>
    <fieldset><legend data-i18n="cast.common"></legend>
      <label class="field"><span data-i18n="cast.captureFps"></span><select
          id="castFps"><option>25</option><option>30</option><option>50</option><option>60</option></select></label>
      <label class="field"><span data-i18n="cast.audio"></span><select id="castAudio"><option value="app"
          data-i18n="cast.audio.app"></option>
        <option value="system" data-i18n="cast.audio.system"></option><option value="off"
            data-i18n="cast.audio.off"></option></select></label>
    </fieldset>
    <p class="note" data-i18n="cast.recNote"></p>
    <p id="castEnc" class="note"></p>
  </div>
`);

addTexts({
  'cast.cfg.rec': ['Recording settings', 'Cài đặt ghi hình'],
  'cast.rec1': ['Recording 1', 'Bản ghi 1'],
  'cast.rec2': ['Recording 2', 'Bản ghi 2'],
  'cast.rec2On': ['Record a second file at the same time', 'Ghi thêm tệp thứ hai cùng lúc'],
  'cast.source': ['Source', 'Nguồn'],
  'cast.format': ['Format', 'Định dạng'],
  'cast.preset': ['Quality', 'Chất lượng'],
  'cast.tracks': [
    'Microphones and program sound also as tracks of their own (MP4, MOV)',
    'Micro và tiếng chương trình còn được ghi thành rãnh riêng (MP4, MOV)',
  ],
  'cast.more': ['Encoding details', 'Chi tiết mã hóa'],
  'cast.folder': ['Folder', 'Thư mục'],
  'cast.open': ['Open', 'Mở'],
  'cast.folder2': ['Second folder', 'Thư mục thứ hai'],
  'cast.folder2Ph': ['a safety copy on another disk', 'bản dự phòng trên ổ khác'],
  'cast.pattern': ['File name', 'Tên tệp'],
  'cast.patternHelp': [
    '{date} {time} {show} {source} {rec} {part} are filled in',
    '{date} {time} {show} {source} {rec} {part} được điền tự động',
  ],
  'cast.split': ['New file every', 'Tệp mới sau mỗi'],
  'cast.splitMin': ['min', 'phút'],
  'cast.splitMb': ['MB (0 = never)', 'MB (0 = không)'],
  'cast.common': ['Both recordings', 'Cả hai bản ghi'],
  'cast.captureFps': ['Capture rate (fps)', 'Tốc độ thu (fps)'],
  'cast.held': [
    'Can be changed once no recording, no stream and no replay buffer runs',
    'Có thể đổi khi không ghi hình, không phát trực tiếp và bộ đệm replay đã tắt',
  ],
  'cast.audio': ['Sound', 'Âm thanh'],
  'cast.audio.app': ['Of this program', 'Của chương trình này'],
  'cast.audio.system': ['Of the whole computer', 'Của cả máy tính'],
  'cast.audio.off': ['None', 'Không'],
  'cast.recNote': ['Changes take effect with the next recording.', 'Thay đổi có hiệu lực từ lần ghi sau.'],
});
