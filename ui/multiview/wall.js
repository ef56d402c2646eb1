// A monitor wall: Preview, Program as the audience sees it, and the inputs. All cells change in one tick, as each change
// of the page costs as much as all of them together.

import { addTexts, I18N, setLanguage, t } from '../shared/i18n.js';
import { liveCanvas, paint, tick } from '../shared/live-frames.js';
import { positionText } from '../shared/position.js';
import { FRAME, smallStill } from '../shared/stills.js';
import { layOut } from './layouts.js';

let STATE_MS = 150;
let PROGRAM_MS = 40;
let STILL_MS = 120;  // reading a picture that stands costs as much as one that moves
let HOLD_MS = 1500;  // how long the highest level stays marked
let idx = windowLabel === 'multiview2' ? 1 : 0;
let pause = ms => new Promise(done => setTimeout(done, ms));

let state = null;
let tiles = [];
let builtFor = '';

function part(root, name, text = '') {
  const node = document.createElement('div');
  node.className = name;
  node.textContent = text;
  root.append(node);
  return node;
}
function setText(node, text) { if (node.textContent !== text) node.textContent = text; }
function setHidden(node, hidden) { if (node.hidden !== hidden) node.hidden = hidden; }

// --- Cells ---

function buildTiles() {
  const { config, language } = state;
  const key = JSON.stringify([config.layout, config.boxes, config.fit, innerWidth, innerHeight, devicePixelRatio, language]);
  if (key === builtFor) return;
  builtFor = key;
  for (const tile of tiles) {
    ZunoPicture.clear(tile.media);
    tile.root.remove();
  }
  const ratio = devicePixelRatio;
  const { unit, cells } = layOut(config, Math.round(innerWidth * ratio), Math.round(innerHeight * ratio));
  document.body.style.setProperty('--wall-u', unit / ratio + 'px');
  document.body.classList.toggle('stretch', config.fit === 'stretch');
  let slot = 0;
  tiles = cells.map(cell => buildTile(cell, cell.t === 'in' ? slot++ : -1, ratio));
}

function buildTile(cell, slot, ratio) {
  const root = part(document.body, `tile ${cell.t}${cell.t === 'in' ? '' : ' big'}`);
  for (const [side, value] of [['left', cell.x], ['top', cell.y], ['width', cell.w], ['height', cell.h]])
    root.style[side] = value / ratio + 'px';
  if (cell.t === 'pgm') root.style.setProperty('--u', `min(var(--wall-u), ${cell.w / ratio / 800}px)`);  // its badges need room
  const tile = { cell, slot, root, media: part(root, 'media'), shown: null };
  if (cell.t === 'clock') {
    tile.bigClock = part(root, 'bigclock');
    return tile;
  }
  tile.label = part(root, 'lbl');
  for (const name of ['n', 'name', 'pos']) tile[name] = part(tile.label, name);
  if (cell.t === 'in') {
    root.onclick = () => tile.cue && invoke('select_preview', { ch: state.ch, id: tile.cue, index: null }).catch(() => {});
    return tile;
  }
  part(root, 'bus', cell.t === 'pgm' ? 'PROGRAM' : 'PREVIEW');
  if (cell.t === 'pgm') {
    const hud = part(root, 'hud');
    tile.badges = ['rec', 'stream', 'ndi'].map(name => [name, part(hud, 'badge ' + name)]);
    tile.clock = part(hud, 'time');
    tile.videoTime = part(root, 'vtime');
    tile.meters = part(root, 'meters');
  }
  return tile;
}

function placeholder(tile, text) {
  ZunoPicture.clear(tile.media);
  part(tile.media, 'ph', text);
}

function showSpec(tile, spec, layout, options) {
  ZunoPicture.clear(tile.media);
  const isKeyed = [layout, ...(spec.items ?? []).map(item => item.layout)].some(ZunoKey.changesPixels);
  const box = ZunoPicture.build(spec, {
    muted: true,
    frame: { allow: 'autoplay', allowtransparency: 'true' },
    stream: isKeyed ? null : liveCanvas,
    ...options,
  });
  if (!box.hasChildNodes()) return false;
  tile.media.append(box);
  ZunoKey.apply(box, layout ?? null);
  ZunoPicture.sync(box, spec, null);
  return box;
}

// --- Inputs ---

// Each film would keep a decoder and 50 MB, each photo its full size.
let stills = new Map();  // address -> promise of the small copy's address
let last = { film: Promise.resolve(), photo: Promise.resolve() };  // photos don't wait for films
function stillOf(address) {
  const kind = address.endsWith(FRAME) ? 'film' : 'photo';
  if (!stills.has(address)) stills.set(address, last[kind] = last[kind].then(() => smallStill(address)).catch(() => ''));
  return stills.get(address);
}
function stillImage(path) {
  const image = new Image(), film = path.endsWith(FRAME);
  image.crossOrigin = 'anonymous';
  stillOf(fileAddress(film ? path.slice(0, -FRAME.length) : path) + (film ? FRAME : '')).then(address => {
    if (address) image.src = address;
  });
  return image;
}
function standing(spec) {
  if (spec.type === 'video') return { type: 'image', path: spec.path + FRAME };
  if (spec.type !== 'multi') return spec;
  return { ...spec, items: spec.items.map(item => ({ ...item, render: standing(item.render) })) };
}

async function drawInput(tile, cue) {
  const bus = [state.program, state.preview].find(one => one?.cue.id === cue?.id);
  const key = cue && JSON.stringify([cue.id, cue.version, cue.thumb, bus?.info.itemIndex]);
  if (tile.shown === key) return;
  tile.shown = key;
  tile.cue = cue?.id;
  if (!cue) {
    tile.picture = null;
    return ZunoPicture.clear(tile.media);
  }
  const view = await invoke('input_view_data', { id: cue.id, ch: state.ch }).catch(() => null);
  if (tile.shown !== key || !view) return;
  const spec = standing(view.picture), picture = JSON.stringify([cue.id, ZunoPicture.keyOf(spec), view.layout]);
  if (tile.picture === picture) return ZunoTitle.tell(tile.media, view.cue.title);  // only its texts, or nothing seen
  tile.picture = picture;
  if (!showSpec(tile, spec, view.layout, { image: stillImage })) placeholder(tile, cue.name);
}

function drawInputs() {
  const { cues, config, pgmIds, pvwId } = state, seen = new Set(pgmIds);
  const listed = cues.filter(cue => cue.n > config.firstInput);
  for (const tile of tiles) {
    if (tile.slot < 0) continue;
    const cue = listed[tile.slot];
    setHidden(tile.root, !cue);
    drawInput(tile, cue ?? null);
    if (!cue) continue;
    tile.root.classList.toggle('tally-pgm', config.labels && seen.has(cue.id));
    tile.root.classList.toggle('tally-pvw', config.labels && !seen.has(cue.id) && cue.id === pvwId);
    drawLabel(tile, cue.n, cue.name, cue.health === 'Error' ? '⚠' : '', true);
  }
}

function drawLabel(tile, number, name, position, warning) {
  setHidden(tile.label, !state.config.labels);
  setText(tile.n, String(number));
  setText(tile.name, name);
  setText(tile.pos, position);
  tile.pos.classList.toggle('warn', Boolean(warning));
}

// --- Preview and Program ---

function drawBusLabel(tile, bus) {
  const number = state.cues.find(cue => cue.id === bus?.cue.id)?.n ?? '';
  const screen = tile.cell.t === 'pgm' && state.screens.length > 1 ? t('screen.n', { n: state.ch + 1 }) : '';
  drawLabel(tile, number, bus?.cue.displayName ?? screen, bus ? positionText(bus) : '', bus?.info.warning);
}

function drawPreview(tile, bus) {
  drawBusLabel(tile, bus);
  const key = bus ? JSON.stringify([bus.cue.id, bus.info.state, bus.info.itemIndex, ZunoPicture.keyOf(bus.render)]) : 'none';
  if (tile.shown === key) {
    if (tile.box) {
      ZunoPicture.sync(tile.box, bus.render, tile.spec);
      tile.spec = bus.render;
    }
    if (tile.version !== bus?.version) followTitle(tile, bus, key);
    return;
  }
  tile.shown = key;
  tile.version = bus?.version;
  tile.box = null;
  if (!bus) return placeholder(tile, t('mvw.none'));
  if (bus.info.state === 'Error') return placeholder(tile, t('mvw.failed') + '\n' + (bus.info.error ?? ''));
  if (bus.info.state !== 'Ready') return placeholder(tile, t('pos.loading'));
  showPreview(tile, bus, key);
}

// Pages of a title, a document or a slide show have no picture of their own in the bus.
async function showPreview(tile, bus, key) {
  const view = await invoke('input_view_data', { id: bus.cue.id, ch: state.ch, bus: 'pvw' }).catch(() => null);
  if (tile.shown !== key) return;
  const own = view?.on === 'pvw' && ['video', 'multi'].includes(bus.render.type);
  const spec = own ? bus.render : view?.picture ?? { type: 'none' };
  const box = showSpec(tile, spec, view?.layout);
  if (!box) return placeholder(tile, bus.cue.displayName);
  if (own) Object.assign(tile, { box, spec });
}

// The texts of a title change while its page stays.
async function followTitle(tile, { cue, version }, key) {
  tile.version = version;
  if (!cue.title) return;
  const view = await invoke('input_view_data', { id: cue.id, ch: state.ch }).catch(() => null);
  if (view && tile.shown === key) ZunoTitle.tell(tile.media, view.cue.title);
}

function clockText(seconds) {
  const all = Math.max(0, Math.floor(seconds || 0)), two = value => String(value).padStart(2, '0');
  const rest = two(Math.floor(all / 60) % 60) + ':' + two(all % 60);
  return all >= 3600 ? Math.floor(all / 3600) + ':' + rest : rest;
}

function drawProgram(tile, bus) {
  drawBusLabel(tile, bus);
  const { cast, config, video, levels } = state;
  for (const [name, badge] of tile.badges) {
    const { on, error, secs } = cast[name];
    setHidden(badge, !config.status);
    setText(badge, name.toUpperCase() + (on && secs ? ' ' + clockText(secs) : ''));
    badge.classList.toggle('on', on);
    badge.classList.toggle('err', error);
  }
  setHidden(tile.videoTime, !config.clock || !video);
  if (video) {
    const text = `${clockText(video.pos)} / ${clockText(video.dur)}`, rest = '−' + clockText(video.dur - video.pos);
    if (tile.videoTime.textContent !== text + rest) {
      tile.videoTime.replaceChildren(text, Object.assign(document.createElement('b'), { textContent: rest }));
    }
  }
  setHidden(tile.meters, !config.meters);
  if (config.meters) drawMeters(tile, levels);
}

function drawMeters(tile, levels) {
  if (tile.meters.children.length !== levels.length) {
    tile.meters.replaceChildren();
    tile.held = levels.map(() => ({ level: 0, at: 0 }));
    for (const _ of levels) {
      const bar = part(part(tile.meters, 'meter'), '');
      bar.append(document.createElement('i'), document.createElement('u'));
      bar.after(document.createElement('span'));
    }
  }
  const now = performance.now();
  levels.forEach(({ name, peak, present, muted }, i) => {
    const meter = tile.meters.children[i], [bar, label] = meter.children, held = tile.held[i];
    const level = peak > 0 ? Math.min(1, Math.max(0, (20 * Math.log10(peak) + 60) / 60)) : 0;
    if (level >= held.level || now - held.at > HOLD_MS) Object.assign(held, { level, at: now });
    const clip = `inset(${(100 - level * 100).toFixed(1)}% 0 0 0)`, place = (held.level * 100).toFixed(1) + '%';
    if (bar.firstChild.style.clipPath !== clip) bar.firstChild.style.clipPath = clip;
    if (bar.lastChild.style.bottom !== place) bar.lastChild.style.bottom = place;
    setText(label, name);
    meter.className = `meter${present ? '' : ' off'}${muted ? ' muted' : ''}`;
  });
}

// --- What runs ---

function drawClocks() {
  const text = new Date().toLocaleTimeString(I18N.lang === 'vi' ? 'vi-VN' : 'en-GB', { hour12: false });
  for (const { clock, bigClock } of tiles) {
    for (const node of [clock, bigClock]) {
      if (!node) continue;
      setHidden(node, !state.config.clock);
      setText(node, text);
    }
  }
}

function draw() {
  if (!state) return;
  if (I18N.lang !== state.language) setLanguage(state.language);
  buildTiles();
  drawInputs();
  for (const tile of tiles) {
    if (tile.cell.t === 'pvw') drawPreview(tile, state.preview);
    if (tile.cell.t === 'pgm') drawProgram(tile, state.program);
  }
  drawClocks();
}
addEventListener('resize', draw);

async function followState() {
  for (;;) {
    state = await invoke('multiview_state', { idx }).catch(() => null) ?? state;
    await tick();
    draw();
    await pause(STATE_MS);
  }
}

// The program asks before it records the wall: all pictures are there, in a window of that size.
let drawnFor = '';
window.isDrawn = (width, height, layout) => {
  const fits = state?.config.layout === layout && Math.abs(innerWidth * devicePixelRatio - width) < 2 && Math.abs(innerHeight * devicePixelRatio - height) < 2;
  const isThere = media => media.hasChildNodes() && [...media.querySelectorAll('img')].every(image => image.complete);
  const whole = fits && tiles.length && tiles.every(({ media, cell }) => !['pgm', 'pvw'].includes(cell.t) || isThere(media));
  if (!whole) drawnFor = '';
  else if (drawnFor !== builtFor) {
    const key = builtFor;
    requestAnimationFrame(() => requestAnimationFrame(() => { drawnFor = key; }));
  }
  return whole && drawnFor === builtFor;
};

function drawFrame(tile, bitmap) {
  if (!tile.canvas?.isConnected) tile.media.replaceChildren(tile.canvas = document.createElement('canvas'));
  tile.canvas = paint(tile.canvas, bitmap);
  tile.shown = 'picture';
}

// Nothing but a photo or a page has been on Program for two seconds: its transition is over.
let lastProgram = '', changedAt = 0;
function isStill() {
  const program = state?.program, key = `${program?.cue.id} ${program?.info.itemIndex}`;
  if (key !== lastProgram) changedAt = performance.now();
  lastProgram = key;
  return (!program || program.render.type === 'image') && performance.now() - changedAt > 2000;
}

function isSame(before, now) {
  if (before?.byteLength !== now.byteLength) return false;
  const old = new Uint8Array(before), fresh = new Uint8Array(now);
  return old.every((value, i) => value === fresh[i]);
}

async function followProgram() {
  for (;;) {
    const begun = performance.now(), shown = tiles.filter(({ cell }) => cell.t === 'pgm');
    for (const tile of shown) {
      const bytes = !state.program ? new ArrayBuffer(0) :
        await invoke('program_frame', { ch: state.ch, w: tile.cell.w, h: tile.cell.h }).catch(() => null);
      if (!bytes || !tile.root.isConnected || (bytes.byteLength && tile.shown === 'picture' && isSame(tile.bytes, bytes))) continue;
      tile.bytes = bytes;
      const bitmap = bytes.byteLength ? await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' })).catch(() => null) : null;
      const text = t(state.program ? 'mvw.noSignal' : 'mvw.none');
      await tick();
      if (bitmap) drawFrame(tile, bitmap);
      else if (tile.shown !== text) {
        tile.shown = text;
        placeholder(tile, text);
      }
    }
    await pause(Math.max(10, (isStill() ? STILL_MS : PROGRAM_MS) - (performance.now() - begun)));
  }
}

// --- Keys and pointer ---

function setMode(mode) { invoke('multiview_set', { idx, config: { ...state.config, mode } }).catch(() => {}); }

addEventListener('keydown', press => {
  const full = state?.config.mode === 'fullscreen';
  press.preventDefault();
  // On a screen of the show it stays where it is.
  if (press.key === 'F11') return press.repeat || state?.onScreen || setMode(full ? 'window' : 'fullscreen');
  if (press.key === 'Escape') return full && !state.onScreen && setMode('window');
  // The show's keys work here, too.
  const { key, code, ctrlKey, altKey, shiftKey, metaKey, repeat } = press;
  emitTo('main', 'key', { key, code, ctrlKey, altKey, shiftKey, metaKey, repeat });
});

let pointerTimer = 0;
addEventListener('mousemove', () => {
  document.body.classList.remove('still');
  clearTimeout(pointerTimer);
  pointerTimer = setTimeout(() => document.body.classList.toggle('still', state?.config.mode === 'fullscreen'), 2500);
});

addTexts({
  'mvw.none': ['(empty)', '(trống)'],
  'mvw.failed': ['Failed to load', 'Không nạp được'],
  'mvw.noSignal': [
    'No picture (screen hidden or not connected)',
    'Không có hình (màn chiếu đang ẩn hoặc chưa kết nối)',
  ],
});

followState();
followProgram();
