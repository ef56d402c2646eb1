// What an input looks like when it is not playing: in its tile, in layers, in dialogs.

import { FRAME, smallStill } from '../../shared/stills.js';
import { el, findCue, S } from '../common/core.js';
import { isTitle, titleFrame } from '../titles/titles.js';
import { isAudioFile, noteWhileAway, pictureFallback } from './input-look.js';
import { liveTile, liveVideo } from './live-pictures.js';

// What an input looks like when it is not playing. `live` opens cameras and network inputs; without it they show an icon.
export function cuePicture(cue, live) {
  if (isTitle(cue)) return titleFrame(cue);
  if (cue.kind === 'Camera' && live) {
    const video = ZunoPicture.element({ type: 'camera', ...cue.camera, label: cue.source });
    noteWhileAway(video, () => pictureFallback(cue));
    return video;
  }
  if (cue.kind === 'Stream' && live) return liveVideo(cue);
  const { thumb, video } = S.thumbs[cue.id] ?? {};
  if (thumb) return el('img', { src: fileAddress(thumb), alt: '', draggable: 'false' });
  if (video) {
    const still = el('video', { src: fileAddress(video) + FRAME, preload: 'metadata', tabindex: -1 });
    still.muted = true;
    return still;
  }
  return pictureFallback(cue);
}

// --- Small copies ---

// A tile shows a small copy of its picture: a camera's photo would be decoded in full whenever its tile is painted, and
// every film would keep its decoder and 50 MB. Folders of them would take the machine from the video on air. One copy is
// made at a time: those in sight at once, the others with time between them.
let smallCopies = new Map();  // address of the file -> address of its small copy
let waitingPictures = [];     // {image, address}
let makingSmall = false;

export function showSmall(image, address = image.src) {
  const known = smallCopies.get(address);
  if (known) image.src = known;
  else {
    image.removeAttribute('src');
    waitingPictures.push({ image, address });
    if (!makingSmall) makeSmallCopies();
  }
}

async function makeSmallCopies() {
  makingSmall = true;
  await new Promise(requestAnimationFrame);  // the tiles are in their places then
  while (waitingPictures.length) {
    waitingPictures = waitingPictures.filter(({ image }) => image.isConnected);
    const seen = waitingPictures.find(inSight), next = seen ?? waitingPictures[0];
    if (!next) break;
    const small = smallCopies.get(next.address) ??
      await smallStill(next.address, next.late ? 30000 : 5000).catch(problem => problem ? '' : null);
    if (small === null && !next.late) {  // a slow disk or a busy machine: the others come first
      next.late = true;
      waitingPictures = [...waitingPictures.filter(picture => picture !== next), next];
      continue;
    }
    smallCopies.set(next.address, small ?? '');
    for (const { image, address } of waitingPictures)
      if (small && address === next.address) image.src = image.first = small;
    waitingPictures = waitingPictures.filter(({ address }) => address !== next.address);
    if (!seen) await new Promise(done => setTimeout(done, 600));
  }
  makingSmall = false;
}

function inSight({ image }) {
  const { top, bottom } = image.closest('.tile, .thumb').getBoundingClientRect();
  const view = image.closest('.cuelist, .thumb-grid').getBoundingClientRect();
  return bottom > view.top && top < view.bottom;
}

function tilePicture(cue, live) {
  const { thumb, video } = S.thumbs[cue.id] ?? {};
  if (isAudioFile(cue)) return pictureFallback(cue);
  if (cue.kind === 'Stream' && live) return liveTile(cue);
  if (!thumb && video) {
    const image = el('img', { alt: '', draggable: 'false' });
    showSmall(image, fileAddress(video) + FRAME);
    return image;
  }
  const picture = cuePicture(cue, live);
  if ((cue.kind === 'Image' || cue.title) && picture.tagName === 'IMG') showSmall(picture);
  return picture;
}

// Layers of a multi view, or of an input with others laid over it, composed into `root`.
export function composeLayers(root, layers, live) {
  for (const { cue: id, layout } of layers) {
    const cue = findCue(id);
    if (!cue) continue;
    const layer = el('div', { class: 'layer' }, live ? cuePicture(cue, true) : tilePicture(cue, false));
    if (layer.querySelector('.fallback') && layout) {
      layer.style.transform = `translate(${layout.x * 50}%, ${layout.y * 50}%) scale(${layout.zoom})`;
    }
    root.append(layer);
    ZunoKey.apply(layer, layout ?? null);
  }
}

// Every title is a page of its own. They come one after the other, and the console answers in between.
let comingTitles = [];  // {root, cue}
function showTitle(root, cue) {
  if (comingTitles.push({ root, cue }) === 1) requestIdleCallback(showNextTitle, { timeout: 300 });
}
function showNextTitle() {
  const { root, cue } = comingTitles.shift();
  if (comingTitles.length) requestIdleCallback(showNextTitle, { timeout: 300 });
  if (root.isConnected) showPicture(root, cue, titleFrame(findCue(cue.id) ?? cue));
}

function showPicture(root, { layout }, picture) {
  root.append(picture);
  if (layout && !picture.classList.contains('fallback')) ZunoKey.apply(root, layout);
}

export function fillPicture(root, cue) {
  ZunoPicture.clear(root);
  if (cue.layers) return composeLayers(root, cue.layers, false);
  if (cue.inputLayers?.length)
    return composeLayers(root, [{ cue: cue.id, layout: cue.layout }, ...cue.inputLayers], false);
  if (isTitle(cue)) return showTitle(root, cue);
  showPicture(root, cue, tilePicture(cue, true));
}
