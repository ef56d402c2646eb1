// What every panel of the console uses: the page's state, and helpers for its elements and values.

import { t } from '../../shared/i18n.js';

export function $(id) { return document.getElementById(id); }

// Layout choices, kept on this machine. Without storage the defaults hold.
export let LS = {
  get(key, fallback = '') {
    try { return localStorage.getItem('zuno.' + key) || fallback; } catch { return fallback; }
  },
  set(key, value) {
    try { localStorage.setItem('zuno.' + key, value); } catch { /* the choice lasts until the page closes */ }
  },
};

export let S = {
  ready: false,
  show: { cues: [], outputs: [], overlayFx: [] },
  showPath: null,
  settings: { hotkeys: {}, language: 'en', swapOnTake: true },
  chans: [], pending: 0, preparing: false, standby: new Set(),
  engine: null,              // the selected channel's snapshot with `pending` and `preparing`
  outputs: [], output: null, // every channel's status, and the selected one's
  active: 0,
  thumbTab: 'pvw',
  recovery: null,
  vpos: {},                  // Program window label -> last position report of its video
  thumbs: {},                // cue id -> {thumb, video}
  prerender: [],
  nativeMonitor: false,      // a window over the Program tile shows what the audience sees
  nextPress: null, lastNextMs: null, lastNextPicture: '',
  logUnseen: 0, logBad: false,
  webInteract: false,        // or the window label of the screen whose web page in Preview has the keyboard
  lastAnchor: '', anchorPending: null,
};

// What a panel does when something happened; a fault in one leaves the others alone.
//   start     the page stands, the program's state is not there yet: give controls their handlers
//   ready     the state is there for the first time, and drawn
//   engine    Preview, Program or the selected screen changed
//   outputs   a screen or its overlays changed ("engine" follows)
//   show      the inputs or the show changed
//   cast      a report of recordings and streams
//   mixer     the mixer's state came
//   camera    another remote-controlled camera was selected
//   covered   something lies over the page, such as a dialog: the program's own windows are out of the way
//   language  the texts changed; once at the beginning, too. Everything else is drawn anew before it
let occasions = {};
export function when(occasion, work) { (occasions[occasion] ??= []).push(work); }
export function happened(occasion) {
  for (const work of occasions[occasion] ?? []) {
    try { work(); } catch (problem) { reportError(problem); }
  }
}

// A panel's choices in + Add Input, {value, text, icon, open} with the texts 'ai2.<text>' and 'ai2.<text>.d', and
// functions that give an entry of an input's menu, or nothing: cue => cue.layers && {text, action}.
export let inputChoices = [];
export let menuEntries = [];
// What the page's buttons with data-act="<name>" do.
export let showActions = {};
// Inputs with a dialog of their own for their settings: {takes: cue => …, open: cue => …}.
export let cueEditors = [];

// Builds an element. "on..." attributes are handlers; false, null and undefined leave an attribute or child out.
export function el(tag, attributes = {}, ...children) {
  const node = document.createElement(tag);
  if (tag === 'button') node.type = 'button';
  for (const [name, value] of Object.entries(attributes)) {
    if (value === false || value === null || value === undefined) continue;
    if (name.startsWith('on')) node[name] = value;
    else if (name === 'class') node.className = value;
    else node.setAttribute(name, value === true ? '' : value);
  }
  node.append(...children.flat().filter(child => child !== false && child !== null && child !== undefined));
  return node;
}

// These touch the page only when something changes: they run on every event.
export function setText(node, text) { if (node.textContent !== text) node.textContent = text; }
export function setTitle(node, text) { if (node.title !== text) node.title = text; }
export function setClass(node, name, on) {
  if (node.classList.contains(name) !== Boolean(on)) node.classList.toggle(name, Boolean(on));
}
export function setHidden(node, hidden) { if (node.hidden !== Boolean(hidden)) node.hidden = Boolean(hidden); }
export function setDisabled(node, off) { if (node.disabled !== Boolean(off)) node.disabled = Boolean(off); }

// New children in place of the old ones. The keyboard stays where it was, or goes `moved` controls further with a row
// that changes its place.
export function redraw(root, children, moved = 0) {
  const controls = () => [...root.querySelectorAll('button, input, select')];
  const at = controls().indexOf(document.activeElement);
  root.replaceChildren(...children);
  if (at >= 0) controls().slice(at + moved).find(control => !control.disabled)?.focus({ preventScroll: true });
}

export function clamp(value, low, high) { return Math.min(high, Math.max(low, value)); }
export function clampInt(text, low, high, fallback) {
  const value = Math.round(Number(text));
  return String(text).trim() === '' || !Number.isFinite(value) ? fallback : clamp(value, low, high);
}

export function chName(ch) {
  return S.outputs[ch]?.name?.trim() || t('screen.n', { n: ch + 1 });
}

export function findCue(id) { return S.show.cues.find(cue => cue.id === id); }

export function onProgramAnywhere(id) { return S.chans.some(channel => channel.program?.cue.id === id); }

export function fileName(path) { return path.slice(path.lastIndexOf('/') + 1); }

// Minutes and seconds, with hours when there are any.
export function clockText(seconds) {
  const all = Math.max(0, Math.floor(seconds || 0));
  const two = value => String(value).padStart(2, '0');
  const rest = two(Math.floor(all / 60) % 60) + ':' + two(all % 60);
  return all >= 3600 ? Math.floor(all / 3600) + ':' + rest : rest;
}

// An input that shows the guest of a video call.
export function isCall(cue) { return Boolean(cue.source?.startsWith('call:')); }

// A source as it may be seen: a pass phrase or password inside an address is masked, and the key of a call.
export function shownSource(source) {
  return String(source ?? '')
    .replace(/^(call:[^:]*):.*/, '$1')
    .replace(/([?&]passphrase=)[^&#]*/gi, '$1***')
    .replace(/^([a-z][a-z0-9+.-]*:\/\/[^/:@]*):[^/]*@/i, '$1:***@');
}

export function fillSelect(select, options, value, name) {
  select.replaceChildren(...options.map(([key, text]) => el('option', { value: key }, text)));
  choose(select, value, name);
}

// Sets a list to a stored value. One that it does not offer joins it, so that a dialog saved without a change changes
// nothing; `name` gives its text.
export function choose(select, value, name = String) {
  for (const option of select.querySelectorAll('[data-stored]')) option.remove();
  if (value === undefined || value === null) return;
  select.value = value;
  if (select.value === String(value) || value === '') return;
  select.append(el('option', { value, 'data-stored': true }, name(value)));
  select.value = value;
}

// The filled part of a slider follows its value.
export function paintRange(input) {
  const low = Number(input.min), high = Number(input.max);
  const part = high > low ? (Number(input.value) - low) / (high - low) * 100 : 0;
  input.style.setProperty('--pct', part.toFixed(2) + '%');
}

// Runs `work` once, after `quiet` milliseconds without another call.
export function debounce(quiet, work) {
  let timer = 0;
  return (...args) => {
    clearTimeout(timer);
    timer = setTimeout(() => work(...args), quiet);
  };
}
