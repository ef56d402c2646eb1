// Network inputs as they are at this moment. In the tiles only those in sight play: each costs a decoder.

import { showLive } from '../../shared/live-frames.js';
import { el, findCue, when } from '../common/core.js';
import { pictureFallback } from './input-look.js';

let TRY_AGAIN_MS = 5000;

// Starts the input when it is not running yet.
async function attach(element, cue) {
  const { url } = await invoke('multiview_live', { id: cue });
  if (!element.isConnected) return;
  if (element.tagName === 'CANVAS') showLive(element, url);
  else ZunoLive.attach(element, url, { muted: true });
}

// For dialogs.
export function liveVideo(cue) {
  const video = el('video');
  attach(video, cue.id).catch(() => video.replaceWith(pictureFallback(cue)));
  return video;
}

// --- Tiles ---

let tilePictures = new Map();  // cue id -> its element, which goes on playing in the tile that is built anew

let sight = new IntersectionObserver(changes => {
  for (const { target, isIntersecting } of changes) {
    if (isIntersecting) play(target);
    else rest(target);
  }
});

export function liveTile(cue) {
  let box = tilePictures.get(cue.id);
  if (!box || box.source !== cue.source) {
    box = Object.assign(el('div', { class: 'layer' }, pictureFallback(cue)), { cue, source: cue.source });
    tilePictures.set(cue.id, box);
    sight.observe(box);
  }
  const shown = box.querySelector('video, canvas.live');
  if (shown && shown.localName !== elementFor(cue)) {
    rest(box);
    play(box);
  } else if (shown) ZunoKey.apply(box, cue.layout ?? null);
  return box;
}

// The small pictures cost least; only a video can be keyed.
function elementFor(cue) { return ZunoKey.changesPixels(cue?.layout ?? null) ? 'video' : 'canvas'; }

async function play(box) {
  clearTimeout(box.again);
  if (box.querySelector('video, canvas')) return;
  const picture = el(elementFor(findCue(box.cue.id)));
  picture.addEventListener('loadeddata', () => {
    box.querySelector('.fallback')?.remove();
    ZunoKey.apply(box, findCue(box.cue.id)?.layout ?? null);
  }, { once: true });
  box.append(picture);
  // Its port may be taken at the moment; the tile says so.
  await attach(picture, box.cue.id).catch(() => {
    rest(box);
    box.again = setTimeout(() => play(box), TRY_AGAIN_MS);
  });
}

function rest(box) {
  clearTimeout(box.again);
  ZunoPicture.clear(box);
  box.append(pictureFallback(box.cue));
}

when('show', () => {
  for (const [id, box] of tilePictures) {
    if (findCue(id)?.source === box.source) continue;
    tilePictures.delete(id);
    sight.unobserve(box);
    rest(box);
  }
});
