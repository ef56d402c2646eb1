// What is recorded or sent, and in which quality: the choices and fields that recorders and streams share.

import { addTexts, t } from '../../shared/i18n.js';
import { errorText } from '../common/commands.js';
import { clampInt, el, fillSelect, setHidden, setText } from '../common/core.js';
import { castInfo } from './recording.js';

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

// Fills a <select> with everything that has a picture.
export function fillSources(select, current) {
  select.replaceChildren(...sourceChoices(current));
  select.value = current;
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
    ['Multiview', [['mv', 'Multiview']]],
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

// The usual sizes, and `size` ("1920x1080") when it's none of them.
export function sizeChoices(size) {
  const sizes = SIZES.map(([w, h, name]) => [w + 'x' + h, `${name} (${w}×${h})`]);
  if (!sizes.some(([id]) => id === size)) sizes.push([size, size.replace('x', '×')]);
  return sizes;
}

function qualityChoices(quality) {
  return {
    size: sizeChoices(quality.width + 'x' + quality.height),
    fps: [[0, t('cast.fpsSame')], [25, '25'], [30, '30'], [50, '50'], [60, '60']],
    audioKbps: [96, 128, 160, 192, 256, 320].map(rate => [rate, rate]),
    rate: [['cbr', t('cast.rate.cbr')], ['vbr', t('cast.rate.vbr')]],
    keyframeSecs: [1, 2, 3, 4, 5, 10].map(secs => [secs, secs + ' s']),
    codec: [['h264', 'H.264'], ['hevc', t('cast.codec.hevc')]],
    profile: [['high', 'High'], ['main', 'Main'], ['baseline', 'Baseline']],
    encoder: [['auto', t('cast.enc.auto')], ['gpu', t('cast.enc.gpu')], ['cpu', t('cast.enc.cpu')]],
  };
}

// The fields of a quality in `box`; `changed` runs when the operator changes one.
export function fillQuality(box, quality, changed) {
  const choices = qualityChoices(quality);
  box.replaceChildren(...QUALITY_FIELDS.map(([name, text]) => {
    const value = name === 'size' ? quality.width + 'x' + quality.height : quality[name];
    const field = choices[name]
      ? el('select', { 'data-quality': name })
      : el('input', { type: 'number', min: 300, max: 60000, step: 100, value, 'data-quality': name });
    if (choices[name]) fillSelect(field, choices[name], value);
    field.onchange = () => { changed(); tryEncoder(box); };
    return el('label', { class: 'field' }, el('span', {}, t(text)), field);
  }), el('p', { class: 'note bad', role: 'status', hidden: true }));
  tryEncoder(box);
}

// Says beside the choice that the graphics card cannot do it: nothing would start with that.
async function tryEncoder(box) {
  const quality = readQuality(box), note = box.querySelector('[role=status]');
  const problem = quality.encoder === 'gpu' && await invoke('cast_try_encoder', { quality }).then(() => '', errorText);
  if (JSON.stringify(readQuality(box)) !== JSON.stringify(quality)) return;  // another choice since
  if (problem) box.closest('details').open = true;
  setText(note, problem || '');
  setHidden(note, !problem);
}

export function readQuality(box) {
  const value = name => box.querySelector(`[data-quality=${name}]`).value;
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

export function presetChoices() {
  return [...PRESETS.map(preset => [preset[0], presetLabel(preset)]), ['', t('cast.preset.custom')]];
}

// The preset that a quality amounts to, or ''; a rate of 0 stands for the capture rate.
export function presetOf(quality, captureFps) {
  const fps = quality.fps || captureFps;
  const same = PRESETS.find(
    ([, w, h, rate, video, audio]) =>
      w === quality.width &&
      h === quality.height &&
      rate === fps &&
      video === quality.videoKbps &&
      audio === quality.audioKbps,
  );
  return same?.[0] ?? '';
}

// Puts a preset's values into the fields; false when there is none of that name.
export function takePreset(box, id) {
  const preset = PRESETS.find(([name]) => name === id);
  if (!preset) return false;
  const [, width, height, fps, videoKbps, audioKbps] = preset;
  for (const [name, value] of Object.entries({ size: width + 'x' + height, fps, videoKbps, audioKbps })) {
    box.querySelector(`[data-quality=${name}]`).value = value;
  }
  return true;
}

addTexts({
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
  'cast.preset.custom': ['Custom (fields below)', 'Tùy chỉnh (các ô bên dưới)'],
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
});
