// The recorders' settings: what is recorded, how, and where to.

import { addTexts, t } from '../shared/i18n.js';
import { $, clampInt, debounce, el, fillSelect, setClass, setDisabled, setHidden, setText, when } from './core.js';
import { addDialog, openDialog } from './dialogs.js';
import { call } from './commands.js';
import { castInfo, castStatus, loadCastInfo, recordings, setCastInfo } from './recording.js';

let openRecorder = 0;

let PRESETS = [
  ['2160p30', 3840, 2160, 30, 20000, 192],
  ['1440p30', 2560, 1440, 30, 12000, 192],
  ['1080p60', 1920, 1080, 60, 9000, 160],
  ['1080p30', 1920, 1080, 30, 6000, 160],
  ['1080p30l', 1920, 1080, 30, 4500, 128],
  ['720p60', 1280, 720, 60, 6000, 160],
  ['720p30', 1280, 720, 30, 3500, 128],
  ['720p30l', 1280, 720, 30, 2500, 128],
  ['480p30', 854, 480, 30, 1200, 96],
  ['v1080p30', 1080, 1920, 30, 6000, 128],
  ['v720p30', 720, 1280, 30, 3000, 128],
];
let SIZES = [
  [1080, 1920, '9:16 1080p'],
  [720, 1280, '9:16 720p'],
  [3840, 2160, '4K'],
  [2560, 1440, '1440p'],
  [1920, 1080, '1080p'],
  [1600, 900, '900p'],
  [1280, 720, '720p'],
  [960, 540, '540p'],
  [854, 480, '480p'],
  [640, 360, '360p'],
];

function presetLabel([, width, height, fps, video, audio]) {
  const size = height > width ? `${t('cast.vertical')} ${width}×${height} · ${fps} fps` : `${height}p${fps}`;
  return `${size} · ${(video / 1000).toFixed(1)} Mbps · ${audio} kbps`;
}

export async function openCast() {
  await loadCastInfo();
  openRecorder = 0;
  fillRecorder();
  openDialog('dlgCastRec').then(async answer => {
    if (answer !== 'ok') return;
    readRecorder();
    setCastInfo(await call('cast_set', { config: raisedCaptureRate(castInfo.config), clearKeys: null }));
  });
}

// The pictures are taken once for everybody, at least as often as the fastest recorder wants them.
function raisedCaptureRate(config) {
  const asked = Math.max(
    config.fps,
    ...config.recorders.filter(recorder => recorder.enabled).map(recorder => recorder.quality.fps || 0),
  );
  return { ...config, fps: asked > config.fps ? [25, 30, 50, 60].find(rate => rate >= asked) ?? 60 : config.fps };
}

function recorderRuns(index) { return recordings().some(output => output.id === 'record:' + (index + 1)); }

// Runs on every report of a recording: the tabs stay the same elements, so that no click or focus is lost.
export function drawRecorderTabs() {
  const { recorders } = castInfo.config, tabs = $('recTabs');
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
  for (const id of ['castFps', 'castAudio']) setDisabled($(id), castStatus?.running);
}

function sourceChoices(current) {
  const { screens, cues, monitors } = castInfo, many = screens.length > 1;
  const named = (key, name) => many ? t(key) + ' · ' + name : t(key);
  const groups = [
    [t('cast.grp.program'), screens.map(screen => [screen.id, named('cast.src.program', screen.name)])],
    [
      t('cast.grp.clean'),
      screens.map(screen => [screen.id.replace('pgm:', 'clean:'), named('cast.src.clean', screen.name)]),
    ],
    [
      t('cast.grp.vertical'),
      screens.flatMap(({ id, name }) => [
        [`v${id}:50`, named('cast.src.vcenter', name)],
        [`v${id}:0`, named('cast.src.vleft', name)],
        [`v${id}:100`, named('cast.src.vright', name)],
        [id.replace('pgm:', 'vfit:'), named('cast.src.vfit', name)],
      ]),
    ],
    [
      t('cast.grp.preview'),
      screens.map(screen => [screen.id.replace('pgm:', 'pvw:'), named('cast.src.preview', screen.name)]),
    ],
    [t('cast.grp.input'), cues.map((cue, i) => [cue.id, i + 1 + ' · ' + cue.name])],
    [
      t('cast.grp.monitor'),
      monitors.map(monitor => [monitor.id, t('cast.src.monitor', { n: monitor.n }) + ` ${monitor.w}×${monitor.h}`]),
    ],
  ].filter(([, choices]) => choices.length);
  if (!groups.some(([, choices]) => choices.some(([id]) => id === current)))
    groups.push([t('cast.src.missing'), [[current, t('cast.src.missing')]]]);
  return groups.map(([label, choices]) =>
    el(
      'optgroup',
      { label },
      choices.map(([value, text]) => el('option', { value }, text)),
    ),
  );
}

let QUALITY_FIELDS = [
  ['size', 'cast.size'],
  ['fps', 'cast.fps'],
  ['videoKbps', 'cast.vkbps'],
  ['audioKbps', 'cast.akbps'],
  ['rate', 'cast.rate'],
  ['keyframeSecs', 'cast.keyframe'],
  ['codec', 'cast.codec'],
  ['profile', 'cast.profile'],
  ['encoder', 'cast.encoder'],
];

function qualityChoices(quality) {
  const size = quality.width + 'x' + quality.height;
  const sizes = SIZES.map(([w, h, name]) => [w + 'x' + h, `${name} (${w}×${h})`]);
  if (!sizes.some(([id]) => id === size)) sizes.push([size, size.replace('x', '×')]);
  return {
    size: sizes,
    fps: [[0, t('cast.fpsSame')], [25, '25'], [30, '30'], [50, '50'], [60, '60']],
    audioKbps: [96, 128, 160, 192, 256, 320].map(rate => [rate, rate]),
    rate: [['cbr', t('cast.rate.cbr')], ['vbr', t('cast.rate.vbr')]],
    keyframeSecs: [1, 2, 3, 4, 5, 10].map(secs => [secs, secs + ' s']),
    codec: [['h264', 'H.264'], ['hevc', t('cast.codec.hevc')]],
    profile: [['high', 'High'], ['main', 'Main'], ['baseline', 'Baseline']],
    encoder: [['auto', t('cast.enc.auto')], ['gpu', t('cast.enc.gpu')], ['cpu', t('cast.enc.cpu')]],
  };
}

function fillRecorder() {
  const { config, recordDir } = castInfo, recorder = config.recorders[openRecorder], { quality } = recorder;
  setHidden($('recOnRow'), openRecorder === 0);
  $('recOn').checked = recorder.enabled;
  $('recSource').replaceChildren(...sourceChoices(recorder.source || 'pgm:0'));
  $('recSource').value = recorder.source || 'pgm:0';
  $('recFormat').value = recorder.format;
  const choices = qualityChoices(quality);
  $('recQuality').replaceChildren(...QUALITY_FIELDS.map(([name, text]) => {
    const value = name === 'size' ? quality.width + 'x' + quality.height : quality[name];
    const field = choices[name]
      ? el('select', { 'data-quality': name })
      : el('input', { type: 'number', min: 300, max: 60000, step: 100, value, 'data-quality': name });
    if (choices[name]) fillSelect(field, choices[name], value);
    field.onchange = showPreset;
    return el('label', { class: 'field' }, el('span', {}, t(text)), field);
  }));
  $('recFolder').value = recorder.folder;
  $('recFolder').placeholder = recordDir;
  $('recFolder2').value = recorder.folder2;
  $('recPattern').value = recorder.namePattern;
  $('recSplitMin').value = recorder.splitMinutes;
  $('recSplitMb').value = recorder.splitMb;
  $('castFps').value = config.fps;
  $('castAudio').value = config.audio;
  fillSelect($('recPreset'), [
    ...PRESETS.map(preset => [preset[0], presetLabel(preset)]),
    ['', t('cast.preset.custom')],
  ]);
  showPreset();
  drawRecorderTabs();
  previewFileName();
}

function readQuality() {
  const value = name => $('recQuality').querySelector(`[data-quality=${name}]`).value;
  const [width, height] = value('size').split('x').map(Number), kbps = Number(value('videoKbps'));
  return {
    width,
    height,
    fps: Number(value('fps')),
    videoKbps: kbps ? clampInt(kbps, 300, 60000, 6000) : 6000,
    audioKbps: Number(value('audioKbps')),
    rate: value('rate'),
    keyframeSecs: Number(value('keyframeSecs')),
    codec: value('codec'),
    profile: value('profile'),
    encoder: value('encoder'),
  };
}

// The preset that the fields amount to; a rate of 0 stands for the capture rate.
function showPreset() {
  const quality = readQuality(), fps = quality.fps || Number($('castFps').value);
  const same = PRESETS.find(
    ([, w, h, rate, video, audio]) =>
      w === quality.width &&
      h === quality.height &&
      rate === fps &&
      video === quality.videoKbps &&
      audio === quality.audioKbps,
  );
  $('recPreset').value = same?.[0] ?? '';
}

function choosePreset() {
  const preset = PRESETS.find(([id]) => id === $('recPreset').value);
  if (!preset) {
    $('recMore').open = true;
    return;
  }
  const [, width, height, fps, videoKbps, audioKbps] = preset;
  for (const [name, value] of Object.entries({ size: width + 'x' + height, fps, videoKbps, audioKbps })) {
    $('recQuality').querySelector(`[data-quality=${name}]`).value = value;
  }
}

function readRecorder() {
  const { config } = castInfo;
  Object.assign(config.recorders[openRecorder], {
    enabled: openRecorder === 0 || $('recOn').checked,
    source: $('recSource').value,
    format: $('recFormat').value,
    quality: { ...config.recorders[openRecorder].quality, ...readQuality() },
    folder: $('recFolder').value.trim(),
    folder2: $('recFolder2').value.trim(),
    namePattern: $('recPattern').value.trim() || 'Zuno_{date}_{time}',
    splitMinutes: clampInt($('recSplitMin').value, 0, 1440, 0),
    splitMb: clampInt($('recSplitMb').value, 0, 1000000, 0),
  });
  config.fps = Number($('castFps').value);
  config.audio = $('castAudio').value;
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

addDialog('dlgCastRec', { title: 'cast.cfg.rec', ok: 'settings.apply' }, `
  <div class="tabs" role="tablist" id="recTabs"></div>
  <div class="body form" id="recForm">
    <label class="check" id="recOnRow"><input id="recOn" type="checkbox"><span data-i18n="cast.rec2On"></span></label>
    <label class="field"><span data-i18n="cast.source"></span><select id="recSource"></select></label>
    <label class="field"><span data-i18n="cast.format"></span><select id="recFormat">
      <option value="mp4">MP4 (H.264 / AAC)</option><option value="mov">MOV</option><option
          value="mkv">MKV</option><option value="ts">MPEG-TS</option></select></label>
    <label class="field"><span data-i18n="cast.preset"></span><select id="recPreset"></select></label>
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
  'cast.grp.program': ['Program', 'Program'],
  'cast.grp.clean': ['Program without overlays', 'Program không lớp phủ'],
  'cast.grp.vertical': ['Program, vertical (9:16)', 'Program, khung dọc (9:16)'],
  'cast.grp.preview': ['Preview', 'Preview'],
  'cast.grp.input': ['One input', 'Một input'],
  'cast.grp.monitor': ['Whole monitor', 'Cả màn hình'],
  'cast.src.program': ['Program', 'Program'],
  'cast.src.clean': ['Program without overlays', 'Program không lớp phủ'],
  'cast.src.vcenter': ['Vertical, from the middle', 'Dọc, phần giữa'],
  'cast.src.vleft': ['Vertical, from the left', 'Dọc, phần bên trái'],
  'cast.src.vright': ['Vertical, from the right', 'Dọc, phần bên phải'],
  'cast.src.vfit': ['Vertical, whole picture', 'Dọc, toàn bộ hình'],
  'cast.src.preview': ['Preview', 'Preview'],
  'cast.src.monitor': ['Monitor {n}', 'Màn hình {n}'],
  'cast.src.missing': ['(screen / monitor not connected)', '(màn / màn hình chưa kết nối)'],
  'cast.format': ['Format', 'Định dạng'],
  'cast.preset': ['Quality', 'Chất lượng'],
  'cast.preset.custom': ['Custom (fields below)', 'Tùy chỉnh (các ô bên dưới)'],
  'cast.more': ['Encoding details', 'Chi tiết mã hóa'],
  'cast.vertical': ['Vertical', 'Dọc'],
  'cast.size': ['Size', 'Kích thước'],
  'cast.fps': ['Frame rate', 'Số khung/giây'],
  'cast.fpsSame': ['As captured', 'Như thu hình'],
  'cast.vkbps': ['Video kbps', 'Video kbps'],
  'cast.akbps': ['Audio kbps', 'Âm thanh kbps'],
  'cast.keyframe': ['Key frame', 'Khung chính'],
  'cast.profile': ['Profile', 'Profile'],
  'cast.rate': ['Rate', 'Tốc độ bit'],
  'cast.rate.cbr': ['Constant', 'Cố định'],
  'cast.rate.vbr': ['Variable', 'Thay đổi'],
  'cast.codec': ['Codec', 'Codec'],
  'cast.codec.hevc': ['H.265 (HEVC)', 'H.265 (HEVC)'],
  'cast.encoder': ['Encoder', 'Bộ mã hóa'],
  'cast.enc.auto': ['Automatic', 'Tự động'],
  'cast.enc.gpu': ['GPU', 'GPU'],
  'cast.enc.cpu': ['CPU', 'CPU'],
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
  'cast.audio': ['Sound', 'Âm thanh'],
  'cast.audio.app': ['Of this program', 'Của chương trình này'],
  'cast.audio.system': ['Of the whole computer', 'Của cả máy tính'],
  'cast.audio.off': ['None', 'Không'],
  'cast.recNote': ['Changes take effect with the next recording.', 'Thay đổi có hiệu lực từ lần ghi sau.'],
});
