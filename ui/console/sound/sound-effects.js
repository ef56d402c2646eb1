// The controls for what is done to a sound: gain, equaliser, gate, compressor, balance, choice of channels.

import { addTexts, t } from '../../shared/i18n.js';
import { $, el, fillSelect, setHidden } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { sliderRow } from '../common/sliders.js';
import { showPlugins } from './plugins.js';

let DEFAULTS = {
  gainDb: 0, eqLow: 0, eqMid: 0, eqHigh: 0, gate: false, gateDb: -45, comp: false, compDb: -18, compRatio: 4, pan: 0,
  channels: '', vst: [],
};
let RANGES = {
  gainDb: [-24, 24, 0.5], eqLow: [-15, 15, 0.5], eqMid: [-15, 15, 0.5], eqHigh: [-15, 15, 0.5], gateDb: [-80, -10, 1],
  compDb: [-60, 0, 1], compRatio: [1, 20, 0.5], pan: [-1, 1, 0.05],
};
let TEXT = {
  gainDb: 'fx.gain', eqLow: 'fx.low', eqMid: 'fx.mid', eqHigh: 'fx.high', gate: 'fx.gate', gateDb: 'fx.thr',
  comp: 'fx.comp', compDb: 'fx.thr', compRatio: 'fx.ratio', pan: 'fx.pan',
};

// A copy to work on, complete; plug-ins go along untouched.
export function soundEffects(stored) { return structuredClone({ ...DEFAULTS, ...stored }); }
export function resetEffects(fx) { Object.assign(fx, { ...DEFAULTS, vst: fx.vst }); }
export function changesSound(fx) {
  const { gainDb, eqLow, eqMid, eqHigh, pan, gate, comp, channels } = fx;
  return [gainDb, eqLow, eqMid, eqHigh, pan].some(Number) || gate || comp || !['', 'stereo'].includes(channels);
}

// Fills `root` with controls that change `fx`; `changed` runs after every edit.
export function showEffects(root, fx, changed) {
  const slider = name =>
    sliderRow(fx, name, { text: t(TEXT[name]), standard: DEFAULTS[name], range: RANGES[name], changed });
  const box = name => {
    const input = el('input', {
      type: 'checkbox', 'data-field': name, onchange: () => { fx[name] = input.checked; changed(name); },
    });
    input.checked = fx[name];
    return el('label', { class: 'check' }, input, el('span', {}, t(TEXT[name])));
  };
  const channels = el('select', { 'data-field': 'channels', onchange: () => { fx.channels = channels.value; changed(); } });
  fillSelect(channels, ['', 'left', 'right', 'mono'].map(value => [value, t('fx.ch.' + (value || 'stereo'))]),
    fx.channels === 'stereo' ? '' : fx.channels);
  root.replaceChildren(
    slider('gainDb'), slider('eqLow'), slider('eqMid'), slider('eqHigh'),
    box('gate'), slider('gateDb'), box('comp'), slider('compDb'), slider('compRatio'), slider('pan'),
    el('label', { class: 'slider' }, el('span', {}, t('fx.channels')), channels),
  );
}

// Lets the operator edit a sound; `master` shows what only the Master has: plug-ins and outputs. Gives the answer.
export function openEffects({ title, note, fx, changed, master = false }) {
  $('dlgFxTitle').textContent = title;
  $('fxNote').textContent = note;
  setHidden($('fxMaster'), !master);
  setHidden($('fxPlugins'), !master);
  if (master) showPlugins($('fxPlugins'), fx, 'master', changed);
  const draw = () => showEffects($('fxControls'), fx, changed);
  $('fxReset').onclick = () => {
    resetEffects(fx);
    draw();
    changed();
  };
  draw();
  return openDialog('dlgFx');
}

addDialog('dlgFx', {}, `
  <div class="body form">
    <div id="fxControls" class="sliders sound"></div>
    <button type="button" id="fxReset" data-i18n="fx.reset"></button>
    <div id="fxPlugins" class="plugins"></div>
    <div id="fxMaster" class="form"></div>
    <p id="fxNote" class="note"></p>
  </div>
`);

addTexts({
  'fx.gain': ['Gain (dB)', 'Khuếch đại (dB)'],
  'fx.low': ['Low 100 Hz', 'Trầm 100 Hz'],
  'fx.mid': ['Mid 1 kHz', 'Trung 1 kHz'],
  'fx.high': ['High 8 kHz', 'Cao 8 kHz'],
  'fx.gate': ['Gate: silence what is softer', 'Gate: tắt tiếng nhỏ hơn ngưỡng'],
  'fx.comp': ['Compressor: hold what is louder', 'Nén: ghìm tiếng to hơn ngưỡng'],
  'fx.thr': ['Threshold (dB)', 'Ngưỡng (dB)'],
  'fx.ratio': ['Ratio', 'Tỉ lệ nén'],
  'fx.pan': ['Balance', 'Cân bằng'],
  'fx.channels': ['Channels', 'Kênh'],
  'fx.ch.stereo': ['Stereo', 'Stereo'],
  'fx.ch.left': ['Left on both', 'Kênh trái cho cả hai'],
  'fx.ch.right': ['Right on both', 'Kênh phải cho cả hai'],
  'fx.ch.mono': ['Mono', 'Mono'],
  'fx.reset': ['Reset effects', 'Đặt lại hiệu ứng'],
});
