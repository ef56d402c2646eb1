// Titles in the console: what they look like in its tiles, and what is said about changes of them.

import { el, findCue, onProgramAnywhere, S, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';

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
  frame.waits = waitsForAir(cue);
  showPage(frame, pageOf(cue));
  followTitle(frame, cue.id);
  return frame;
}

// A countdown that begins when it comes on air stands at its beginning until then.
function waitsForAir({ id, title }) {
  const { template, mode } = { ...ZunoTitle.DEFAULTS, ...title };
  return template === 'countdown' && mode === 'duration' && !onProgramAnywhere(id) &&
    !S.outputs.some(({ overlays }) => overlays.some(item => item?.cueId === id));
}
function pageOf(cue) { return ZunoTitle.html(waitsForAir(cue) ? { ...cue.title, mode: 'manual', timer: null } : cue.title); }
function followAir() {
  for (const frame of document.querySelectorAll('iframe[data-title]')) {
    const cue = findCue(frame.dataset.title);
    if (frame.waits === undefined || !isTitle(cue) || frame.waits === waitsForAir(cue)) continue;
    frame.waits = !frame.waits;
    showPage(frame, pageOf(cue));
  }
}
when('engine', followAir);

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

// --- Names and news ---

// The console never names a person who is not on the screen: a title that nobody gave a name is called after its texts.
export let followsText = ({ displayName, title }) => displayName === ZunoTitleChanges.usualName(title);

// The program changes titles by itself. What a key, a phone or a table could not change is said here.
when('start', () => {
  for (const event of ['title-text', 'title-image', 'title-color', 'title-cmd', 'title-row'])
    listen(event, ({ error }) => { if (error) toast(error); });
});
when('show', () => {
  for (const frame of document.querySelectorAll('iframe[data-title]')) tellFrame(frame);
});
