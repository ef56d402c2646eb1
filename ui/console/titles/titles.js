// Titles in the console: what they look like in its tiles, how a change of them is saved, and what keys, triggers and
// remote controls change (SetText, ScoreUp, StartCountdown ...).

import { addTexts, t } from '../../shared/i18n.js';
import { el, findCue, S, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';

// An image sequence is stored like a title, but is none to whoever works with it.
export function isTitle(cue) { return Boolean(cue?.title) && cue.title.template !== 'sequence'; }

// --- Pictures ---

// A title carries a short address in the place of each picture. The console fetches a copy of it, once, no larger than
// its frames: a dozen photos as they are would keep it busy for seconds.
let ADDRESS = /data:image\/zuno;[0-9a-f-]{36}/g;
let KEPT = 60;
let TILE_WIDTH = 320;
export let DIALOG_WIDTH = 960;
let pictures = new Map();  // width and address -> promise of the picture

function pictureAt(address, width) {
  const key = width + address;
  let picture = pictures.get(key);
  pictures.delete(key);
  picture ??= invoke('title_picture', { address, width }).catch(() => '');
  pictures.set(key, picture);  // the last one used is the last to go
  if (pictures.size > KEPT) pictures.delete(pictures.keys().next().value);
  return picture;
}

// Shows a page of a title in a frame.
export async function showPage(frame, page, width = TILE_WIDTH) {
  const addresses = [...new Set(page.match(ADDRESS) ?? [])], turn = frame.turn = (frame.turn ?? 0) + 1;
  if (addresses.length) {
    const found = new Map(await Promise.all(addresses.map(async address => [address, await pictureAt(address, width)])));
    if (frame.turn !== turn) return;
    page = page.replace(ADDRESS, address => found.get(address) || address);
  }
  frame.srcdoc = page;
}

// The frame may run the page's scripts, but not reach into the console: the texts are strangers' too. It never has the
// keyboard: Escape would not reach the dialog.
export function newTitleFrame() {
  return el('iframe', { class: 'title-frame', sandbox: 'allow-scripts', inert: '' });
}

export function titleFrame(cue) {
  const frame = newTitleFrame();
  showPage(frame, ZunoTitle.html(cue.title));
  followTitle(frame, cue.id);
  return frame;
}

// Texts, scores and clocks in a frame follow the title without loading its page anew.
export function followTitle(frame, id) {
  if (!frame || !isTitle(findCue(id))) return;
  frame.dataset.title = id;
  frame.values = JSON.stringify(ZunoTitle.values(findCue(id).title));
  frame.addEventListener('load', () => tellFrame(frame, true));
}

function tellFrame(frame, again = false) {
  const cue = findCue(frame.dataset.title);
  if (!isTitle(cue)) return;
  const values = ZunoTitle.values(cue.title), text = JSON.stringify(values);
  if (!again && text === frame.values) return;
  frame.values = text;
  frame.contentWindow?.postMessage({ zunoTitle: values }, '*');
}

// --- Saving ---

let saving = new Map();  // id -> {wanted, sent, name, done}: what is on its way

// The title with all changes so far, those that are still being saved too.
export function newestTitle(id) { return saving.get(id)?.wanted ?? findCue(id)?.title; }

// What a title is called that nobody gave a name; it changes with its row and in its dialog, so that the console never
// names a person who is not on the screen. Remote controls find a title by its name: what they change leaves it alone.
export function usualName(title) {
  const { template, label, title: text } = { ...ZunoTitle.DEFAULTS, ...title };
  const named = template === 'ticker' ? label || t('tt.t.ticker') : text;
  return String(named ?? '').trim() || t('tt.t.' + template);
}
export let followsText = ({ displayName, title }) => displayName === usualName(title);

// Several changes of one title during a slow save go out together, in one page that holds them all.
export function saveTitle(id, title, name) {
  const save = saving.get(id) ?? { sent: findCue(id)?.title };
  save.wanted = title;
  save.name = name ?? save.name;
  if (!saving.has(id)) {
    saving.set(id, save);
    save.done = sendTitle(id, save).finally(() => saving.delete(id));
  }
  return save.done;
}

async function sendTitle(id, save) {
  while (save.wanted !== save.sent || save.name !== undefined) {
    const cue = findCue(id);
    if (!isTitle(cue)) return;  // removed meanwhile, or another show is open
    const title = save.wanted, name = save.name ?? cue.displayName;
    const sameShape = save.sent && ZunoTitle.shape(title) === ZunoTitle.shape(save.sent);
    const live = sameShape ? ZunoTitle.values(title) : null;
    save.sent = title;
    save.name = undefined;
    const saved = call('title_save', { id, name, cfg: title, html: ZunoTitle.html(title), live, onlyKnown: true });
    await saved.catch(() => { if (save.sent === title) save.sent = null; });
    if (!save.sent) return;
  }
}

// The pages of titles are files of this machine: after a show was opened they are all made anew.
let lastMissing = '';
function writeMissingPages() {
  const missing = S.show.cues.filter(cue => isTitle(cue) && !cue.pageVersion), key = missing.map(cue => cue.id).join();
  if (key === lastMissing) return;
  lastMissing = key;
  if (!missing.length) return;
  call('title_pages', { pages: missing.map(({ id, title }) => ({ id, html: ZunoTitle.html(title) })) }).catch(() => {});
}

// --- Changes from outside ---

function titleWithId(id) {
  const title = isTitle(findCue(id)) && newestTitle(id);
  if (!title) toast(t('tt.notTitle'));
  return title;
}

function setTitleText({ id, field, value }) {
  const title = titleWithId(id);
  if (!title) return;
  const fields = ZunoTitle.fields(title), key = field || fields[0];
  if (!fields.includes(key)) return toast(t('tt.noField', { field }));
  saveTitle(id, { ...title, [key]: String(value ?? '') });
}

// A copy of the title with one item of its design changed; null when it has none of that name.
function withItem(title, field, suits, change) {
  const items = title.items ?? [];
  const at = items.findIndex((item, i) => (item.key === field || ZunoTitle.itemKey(item, i) === field) && suits(item));
  return at < 0 ? null : { ...title, items: items.map((item, i) => i === at ? change(item) : item) };
}

async function setTitleImage({ id, field, value }) {
  const change = src => withItem(newestTitle(id), field, item => item.type === 'image', item => ({ ...item, src }));
  if (!titleWithId(id)) return;
  if (!change('')) return toast(t('tt.noField', { field }));
  const src = await call('title_image', { path: value, keep: true });
  const changed = isTitle(findCue(id)) && change(src);  // the title may have changed while the file was read
  if (changed) saveTitle(id, changed);
}

function setTitleColour({ id, field, value }) {
  const title = titleWithId(id);
  if (!title) return;
  const colour = /^#[0-9a-f]{6}$/i.test(value) ? value : null;
  const isText = item => !['rect', 'image'].includes(item.type);
  const changed = colour && withItem(title, field, () => true, item =>
    isText(item) ? { ...item, color: colour } : { ...item, bg: colour, fill: true, grad: false });
  if (!changed) return toast(t('tt.noField', { field }));
  saveTitle(id, changed);
}

// --- Scores and clocks ---

// "90", "1:30" or "1:02:03" in milliseconds; NaN for what is no time.
function readTime(text) {
  const parts = String(text).trim().split(':');
  if (parts.length > 3 || !parts.every(part => /^\d+(\.\d+)?$/.test(part.trim()))) return NaN;
  return parts.reduce((sum, part) => sum * 60 + Number(part), 0) * 1000;
}

export function timerNow({ running, ms, at, dir }, now = Date.now()) {
  const gone = running ? now - at : 0;
  return dir === 'up' ? ms + gone : Math.max(0, ms - gone);
}

// The title after one such command; null when it changes nothing, NaN when the value is no time.
export function commandedTitle(title, op, value) {
  const now = Date.now(), timer = ZunoTitle.timerOf(title), current = timerNow(timer, now);
  const clock = changes => ({ ...title, timer: { ...timer, ms: current, at: now, ...changes } });
  const team = String(value).trim() === '2' ? 'score2' : 'score1';
  const add = step => ({ ...title, [team]: String(Math.max(0, (parseInt(title[team] ?? '0', 10) || 0) + step)) });
  switch (op) {
    case 'startcountdown': return timer.running ? null : clock({ running: true });
    case 'stopcountdown':
    case 'pausecountdown': return clock({ running: false });
    case 'startstopcountdown': return clock({ running: !timer.running });
    case 'setcountdown': {
      const ms = readTime(value);
      return Number.isNaN(ms) ? NaN : clock({ ms });
    }
    case 'adjustcountdown': {
      const text = String(value).trim(), step = text ? Number(text) : NaN;
      return Number.isFinite(step) ? clock({ ms: Math.max(0, current + step * 1000) }) : NaN;
    }
    case 'resetcountdown': {
      const { timer: gone, ...rest } = title;
      return { ...title, timer: { ...ZunoTitle.timerOf(rest), at: now } };
    }
    case 'scoreup': return add(1);
    case 'scoredown': return add(-1);
    case 'setscore': {
      const [, side, score] = /^([^=]*)=(.*)$/s.exec(value) ?? [null, '1', value];
      return { ...title, [side.trim() === '2' ? 'score2' : 'score1']: String(score).trim() };
    }
    case 'scorereset': return { ...title, score1: '0', score2: '0' };
    default: return null;
  }
}

function commandTitle({ id, op, value }) {
  op = op.toLowerCase();
  const suits = op.includes('score')
    ? cue => newestTitle(cue.id).template === 'scoreboard'
    : cue => ZunoTitle.hasTimer(newestTitle(cue.id));
  const cue = id ? findCue(id) : S.show.cues.find(each => isTitle(each) && suits(each));
  if (!isTitle(cue)) return toast(t('sb.noTitle'));
  const changed = commandedTitle(newestTitle(cue.id), op, value ?? '');
  if (Number.isNaN(changed)) return toast(t('sb.badTime'));
  if (changed) saveTitle(cue.id, changed);
}

when('start', () => {
  listen('title-text', setTitleText);
  listen('title-image', event => setTitleImage(event).catch(() => {}));
  listen('title-color', setTitleColour);
  listen('title-cmd', commandTitle);
});
when('show', () => {
  writeMissingPages();
  for (const frame of document.querySelectorAll('iframe[data-title]')) tellFrame(frame);
});

addTexts({
  'tt.notTitle': ['SetText: that input is not a title', 'SetText: input đó không phải title'],
  'tt.noField': ['SetText: the title has no text box "{field}"', 'SetText: title không có ô chữ "{field}"'],
  'sb.noTitle': [
    'No scoreboard / controlled countdown title', 'Không có title bảng tỉ số / đếm ngược điều khiển',
  ],
  'sb.badTime': ['Value must be a time (mm:ss)', 'Giá trị phải là thời gian (mm:ss)'],
});
