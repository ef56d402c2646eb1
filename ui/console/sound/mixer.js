// The mixer panel: a strip for everything that is heard, with the Master at its right edge.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, chName, clamp, el, findCue, isCall, LS, S, setClass, setText, setTitle, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { holdable, showSlider } from '../common/sliders.js';
import { reportTiles } from '../common/tile-places.js';
import { updateCue } from '../inputs/input-commands.js';
import { openAudioInput, openDuck, openMasterFx } from './mixer-dialogs.js';
import { mixer, mixState, readMixer } from './mixer-state.js';

// A slider sends more often than anybody hears: the next value goes when the last one has arrived, and the newest is
// never left out.
function sender(send, pause = 0) {
  let waiting = null, busy = false;
  return async value => {
    waiting = { value };
    if (busy) return;
    busy = true;
    while (waiting) {
      const next = waiting.value;
      waiting = null;
      await Promise.allSettled([send(next), new Promise(done => setTimeout(done, pause))]);
    }
    busy = false;
  };
}

// --- What has a strip ---

const BUSES = ['C', 'D', 'E', 'F', 'G'];

function usedBuses() { return BUSES.filter((bus, i) => mixState.busMore[i]); }

function videoStrip(channel, several) {
  const { cue, info: { video } } = channel.program, { ch } = channel;
  const control = op => call('video_ctl', { ch, program: true, op, cue: cue.id });
  return {
    id: 'v' + ch,
    name: (several ? chName(ch) + ' · ' : '') + cue.displayName,
    vol: video.volume ?? 100,
    mute: video.muted,
    peak: mixState.appPeak,
    set: v => control({ op: 'volume', v }),
    toggle: on => control({ op: 'mute', on }),
  };
}

function slidesStrip() {
  return {
    id: 'ppt',
    name: 'PowerPoint',
    vol: mixState.ppt,
    mute: mixState.pptMute,
    peak: mixState.pptPeak,
    dim: !mixState.pptPresent,
    set: volume => mixer('mixer_set', { target: 'ppt', volume }),
    toggle: mute => mixer('mixer_set', { target: 'ppt', mute }),
  };
}

function webStrip(channel, several) {
  const { ch, program: { cue } } = channel;
  const values = { volume: cue.volume ?? 100, muted: Boolean(cue.muted) };
  const change = to => {
    Object.assign(cue, to);
    return call('web_audio', { ch, cue: cue.id, ...values, ...to });
  };
  return {
    id: 'web' + ch,
    name: (several ? chName(ch) + ' · ' : '') + cue.displayName,
    vol: values.volume,
    mute: values.muted,
    peak: mixState.appPeak,
    pause: 150,
    set: volume => change({ volume }),
    toggle: muted => change({ muted }).then(renderMixer),
  };
}

// Music that plays under the pictures, and films that lie over Program, alone or as a layer of what lies there.
function overlayStrips() {
  const items = S.outputs.flatMap(({ overlays }) => overlays).filter(Boolean);
  const shown = items.flatMap(item => item.subs?.length ? item.subs : item).map(({ cueId }) => findCue(cueId));
  return [...new Set(shown)].filter(cue => cue?.kind === 'Video').map(cue => ({
    id: 'over:' + cue.id,
    name: cue.displayName,
    vol: cue.volume ?? 100,
    mute: cue.muted,
    peak: mixState.appPeak,
    pause: 150,
    set: volume => {
      cue.volume = volume;
      return call('input_volume', { id: cue.id, volume });
    },
    toggle: muted => updateCue(cue.id, { muted }),
  }));
}

function whyHeldOff({ follow, solo }) {
  if (!solo && !mixState.phones.trim() && mixState.inputs.some(input => input.solo)) return t('mix.othersSoloed');
  const cue = findCue(follow);
  return cue ? t('mix.followed', { name: cue.displayName }) : t('mix.followsNone');
}

function inputStrip(input) {
  const change = values => mixer('audio_input_set', { id: input.id, ...values });
  const routes = {
    M: [input.toMaster, on => change({ toMaster: on })],
    A: [input.busA, on => change({ busA: on })],
    B: [input.busB, on => change({ busB: on })],
  };
  for (const bus of usedBuses()) routes[bus] = [input.busesMore.includes(bus), () => change({ bus })];
  return {
    id: 'in:' + input.id,
    name: input.name || t('mix.one'),
    vol: input.volume,
    mute: input.muted,
    peak: input.heldOff ? 0 : input.peak,
    dim: !input.present || input.heldOff,
    hint: input.present ? input.heldOff && whyHeldOff(input) : t(input.deviceId.startsWith('call:') ? 'call.waiting' : 'mix.missing'),
    reduction: input.reduction,
    follow: input.follow,
    solo: [input.solo, on => change({ solo: on })],
    routes,
    set: volume => change({ volume }),
    toggle: mute => change({ mute }),
    cfg: () => openAudioInput(mixState.inputs.find(one => one.id === input.id)),
  };
}

// What recordings hear: the pages, and the inputs that go to the Master.
function masterPeak() {
  const inputs = mixState.inputs.filter(input => input.toMaster && !input.heldOff);
  return Math.max(mixState.appPeak, ...inputs.map(input => input.peak));
}

function masterStrip() {
  return {
    id: 'master',
    name: 'Master',
    vol: mixState.master,
    mute: mixState.masterMute,
    peak: masterPeak(),
    reduction: mixState.masterReduction,
    set: volume => mixer('mixer_set', { target: 'master', volume }),
    toggle: mute => mixer('mixer_set', { target: 'master', mute }),
    cfg: openMasterFx,
  };
}

// Captured screens and windows come without sound: what is heard with them plays elsewhere.
const isCaptured = ({ source }) => /^(mix:|desk:\/\/)/i.test(source);

function strips() {
  const several = S.chans.length > 1;
  const onAir = S.chans.filter(channel => channel.program);
  return [
    ...onAir.filter(({ program: { cue, info } }) => ['Video', 'Stream'].includes(cue.kind) && info.video && !isCaptured(cue))
      .map(channel => videoStrip(channel, several)),
    ...overlayStrips(),
    slidesStrip(),
    ...onAir.filter(({ program }) => program.cue.kind === 'Canva' && !isCall(program.cue) &&
        !(findCue(program.cue.id) ?? program.cue).title)
      .map(channel => webStrip(channel, several)),  // titles are silent
    ...mixState.inputs.map(inputStrip),
    masterStrip(),
  ];
}

// --- Drawing ---

const MARKS = [0, -6, -12, -24, -36, -48];
const levelOf = peak => peak > 0 ? clamp((20 * Math.log10(peak) + 60) / 60, 0, 1) : 0;

let drawn = new Map();  // the rows of the strips that are there, by what they were built from

function buildStrip(strip) {
  const row = { now: strip, shown: {} };
  const button = (name, title, pressed, shown) => el('button', { class: 'mini ' + name, title, onclick: pressed }, shown);
  row.fader = el('input', {
    type: 'range', min: 0, max: 100, step: 1, class: 'fader', tabindex: -1, 'aria-label': strip.name,
  });
  row.track = el('div', { class: 'track' }, row.fader, el('i'), el('b'));
  row.value = el('span', { class: 'value' });
  row.cover = el('i');
  row.taken = el('b');
  // On other mixers M is mute: here the loudspeaker is, as everywhere in the console, and the Master is no M either.
  row.mute = button('mute', t('mix.mute'), () => row.now.toggle(!row.now.mute));
  row.solo = strip.solo && button('solo', t('mix.solo'), () => row.now.solo[1](!row.now.solo[0]), 'S');
  row.routes = Object.keys(strip.routes ?? {}).map(bus => {
    const title = 'MAB'.includes(bus) ? t('bus.route.' + bus) : t('bus.route.x', { b: bus });
    const toggle = () => row.now.routes[bus][1](!row.now.routes[bus][0]);
    return [bus, button(bus === 'M' ? 'to-master' : 'to-bus', title, toggle, bus === 'M' ? 'MST' : bus)];
  });
  const send = sender(value => row.now.set(value).catch(() => {}), strip.pause);
  holdable(row.fader, value => {
    showFader(row);
    send(value);
  }, send);
  row.lufs = strip.id === 'master' && el(
    'button', { class: 'mix-lufs', onclick: () => call('lufs_reset') }, el('b', {}, '--'), el('span'), el('span'),
  );
  row.node = el(
    'div', { class: 'mix-strip' + (strip.id === 'master' ? ' master' : ''), 'data-id': strip.id },
    el('button', { class: 'name', disabled: !strip.cfg, onclick: () => row.now.cfg?.() }, strip.name),
    row.lufs,
    el(
      'div', { class: 'levels' },
      row.track,
      el('div', { class: 'meter' }, row.cover, row.taken),
      el('ol', { class: 'marks' }, MARKS.map(db => el('li', { style: `top:${-db / 60 * 100}%` }, String(-db)))),
    ),
    row.value,
    el('div', { class: 'row' }, row.mute, row.solo),
    row.routes.length > 0 && el('div', { class: 'routes' }, row.routes.map(([, button]) => button)),
  );
  return row;
}

// Drawing is what costs, so only what has visibly changed is touched.
function once(row, name, value, write) {
  if (row.shown[name] === value) return;
  row.shown[name] = value;
  write(value);
}

// The browser draws an upright slider its own way only, so what is seen lies below an unseen one.
function showFader(row) {
  once(row, 'fader', row.fader.value, value => {
    row.track.style.setProperty('--at', value / 100);
    setText(row.value, value);
  });
}

function drawStrip(row, strip) {
  row.now = strip;
  if (row.fader.value !== String(strip.vol)) showSlider(row.fader, strip.vol);
  showFader(row);
  const level = Math.round(strip.mute ? 0 : levelOf(strip.peak) * 100);
  once(row, 'level', level, percent => { row.cover.style.height = 100 - percent + '%'; });
  once(row, 'taken', Math.round(Math.min(1, (strip.reduction ?? 0) / 60) * 100), percent => {
    row.taken.style.height = percent + '%';
  });
  const decibels = strip.mute || !(strip.peak > 0.001) ? '−∞' : String(Math.round(20 * Math.log10(strip.peak)));
  once(row, 'tip', `${strip.name}\n${strip.hint ? strip.hint + '\n' : ''}${decibels} dB`, tip => setTitle(row.node, tip));
  once(row, 'mute', Boolean(strip.mute), muted => {
    row.mute.replaceChildren(icon(muted ? 'muted' : 'sound'));
    setClass(row.mute, 'on', muted);
  });
  if (row.solo) setClass(row.solo, 'on', strip.solo[0]);
  for (const [bus, button] of row.routes) setClass(button, 'on', strip.routes[bus][0]);
  setClass(row.node, 'dim', strip.dim);
  setClass(row.node, 'follow', strip.follow);
  if (row.lufs) drawLoudness(row.lufs);
}

const loudness = value => value === null || value <= -90 ? '--' : value.toFixed(1);
function drawLoudness(box) {
  const { active, m, s, i, lra, peak } = mixState.lufs;
  const [large, momentary, integrated] = box.children;
  setText(large, loudness(s));
  setText(momentary, 'M ' + loudness(m));
  setText(integrated, 'I ' + loudness(i));
  const zone = s === null || s <= -90 ? '' : s > -12 ? 'hot' : s >= -16 ? 'ok' : 'low';
  if (box.dataset.z !== zone) box.dataset.z = zone;
  setClass(box, 'off', !active);
  const values = { m: loudness(m), s: loudness(s), i: loudness(i), lra: (lra ?? 0).toFixed(1), peak: loudness(peak) };
  setTitle(box, t('lufs.tip', values));
}

// A strip that stays is left where it is, or a take would end the drag of its fader. All stand against the Master: a new
// one comes at the left and moves none, also where they need scrolling.
function arrangeStrips(all) {
  const looks = `${t('mix.title')}\n${usedBuses()}`;
  const keyed = all.map(strip => {
    const key = `${strip.id}\n${strip.name}\n${looks}`;
    return [key, drawn.get(key) ?? buildStrip(strip)];
  });
  const rows = new Map(keyed), box = $('mixStrips');
  if ([...rows.keys()].join('\n') === [...drawn.keys()].join('\n')) return keyed.map(([, row]) => row);
  const fromRight = box.scrollWidth - box.scrollLeft;
  for (const [key, row] of drawn) if (!rows.has(key)) row.node.remove();
  drawn = rows;
  let next = box.firstChild;
  for (const { node } of rows.values()) {
    if (node === next) next = next.nextSibling;
    else box.insertBefore(node, next);
  }
  box.scrollLeft = box.scrollWidth - fromRight;
  return keyed.map(([, row]) => row);
}

export function renderMixer() {
  if (!mixState) return;
  const all = strips();
  arrangeStrips(all).forEach((row, i) => drawStrip(row, all[i]));
  const button = $('btnDuck');
  setText(button, mixState.ducking ? 'DUCK ●' : mixState.duck.enabled ? t('duck.title') + ' ✓' : t('duck.title'));
  setClass(button, 'on', mixState.ducking);
}
for (const occasion of ['mixer', 'engine', 'language']) when(occasion, renderMixer);

// Seven times a second while there is something to see; a silent mixer is asked once, until a take may bring sound. Inputs
// whose device, or guest, isn't there are silent.
let nextPoll = 0, awakeUntil = 0;
const isSilent = () => mixState && !mixState.appPresent && !mixState.inputs.some(input => input.present) && !mixState.lufs.active;

async function poll() {
  nextPoll = 0;
  if (!document.hidden) await readMixer();
  nextPoll = setTimeout(poll, isSilent() && performance.now() > awakeUntil ? 1000 : 150);
}
when('engine', () => {
  awakeUntil = performance.now() + 3000;
  if (!nextPoll || !isSilent()) return;
  clearTimeout(nextPoll);
  poll();
});

// --- The edge between inputs and mixer ---

function restoreWidth() { $('mixer').style.setProperty('--mixer-w', LS.get('split.mixer') || null); }

function startSplitter() {
  const splitter = $('splitAudio');
  let frame = 0;
  splitter.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    const area = document.querySelector('.bottom').getBoundingClientRect();
    splitter.setPointerCapture(event.pointerId);
    document.body.classList.add('splitting', 'ew');
    let width = null;
    const move = at => {
      width = Math.round(clamp(area.right - at.clientX - 4, 150, area.width * 0.7)) + 'px';
      $('mixer').style.setProperty('--mixer-w', width);
      frame ||= requestAnimationFrame(() => { frame = 0; reportTiles(); });
    };
    const end = () => {
      splitter.removeEventListener('pointermove', move);
      document.body.classList.remove('splitting', 'ew');
      if (width) LS.set('split.mixer', width);
      setTimeout(reportTiles, 50);
    };
    splitter.addEventListener('pointermove', move);
    splitter.addEventListener('lostpointercapture', end, { once: true });
  });
  splitter.addEventListener('dblclick', () => {
    LS.set('split.mixer', '');
    restoreWidth();
    setTimeout(reportTiles, 50);
  });
  restoreWidth();
}

document.querySelector('.bottom').insertAdjacentHTML('beforeend', `
  <div id="splitAudio" class="splitter ew" data-i18n-title="split.bottom"><div id="splitMixer"></div></div>
  <div id="mixer" class="panel audio">
    <header><b data-i18n="mix.title"></b><span class="grow"></span>
      <button id="btnDuck" class="mini" data-i18n-title="duck.note"></button>
      <button id="btnAddAudio" class="mini" data-i18n="mix.addInput" data-i18n-title="mix.addInput.title"></button></header>
    <div id="mixStrips" class="mix-strips"></div>
  </div>
`);

when('start', () => {
  $('btnDuck').onclick = () => openDuck();
  $('btnAddAudio').onclick = () => openAudioInput(null);
  startSplitter();
});
when('ready', poll);

addTexts({
  'mix.title': ['Audio mixer', 'Bàn trộn âm thanh'],
  'mix.addInput': ['+ Audio', '+ Âm thanh'],
  'mix.addInput.title': ['Add a microphone or another sound input', 'Thêm micro hoặc nguồn âm thanh khác'],
  'mix.mute': ['Mute', 'Tắt tiếng'],
  'mix.solo': ['Solo - only soloed audio inputs are heard', 'Solo - chỉ nghe các input âm thanh được solo'],
  'mix.one': ['Audio', 'Âm thanh'],
  'mix.missing': ['Device not connected', 'Thiết bị chưa kết nối'],
  'mix.othersSoloed': ['Silent: others are soloed', 'Đang im: input khác được solo'],
  'mix.followed': ['Silent until “{name}” is on a screen', 'Im lặng cho tới khi “{name}” lên màn chiếu'],
  'mix.followsNone': [
    'Silent: the input it follows is not in this show',
    'Đang im: input mà nó đi theo không có trong chương trình này',
  ],
  'bus.route.M': ['Send to Master (REC / STREAM / NDI)', 'Gửi vào Master (REC / STREAM / NDI)'],
  'bus.route.A': ['Send to bus A', 'Gửi ra bus A'],
  'bus.route.B': ['Send to bus B', 'Gửi ra bus B'],
  'bus.route.x': ['Send to bus {b}', 'Gửi ra bus {b}'],
  'lufs.tip': [
    'Loudness of the Master: M {m}, S {s}, I {i} LUFS\nRange {lra} LU, peak {peak} dBFS\nClick: measure anew',
    'Độ to của Master: M {m}, S {s}, I {i} LUFS\nDải {lra} LU, đỉnh {peak} dBFS\nNhấp: đo lại từ đầu',
  ],
});
