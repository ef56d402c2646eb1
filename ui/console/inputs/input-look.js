// What kind an input is, its colours, and what stands where it has no picture.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { el, isCall } from '../common/core.js';
import { isTitle } from '../titles/titles.js';

export let LAYOUT_KINDS = ['Image', 'Pdf', 'Video', 'Camera', 'Stream'];

export let CATEGORY_COLOURS = ['#c0392b', '#2e7d32', '#ef8c00', '#8e24aa', '#1e88e5', '#283593'];
let AUDIO_FILE = /\.(mp3|wav|m4a|aac|ogg|oga|opus|flac)$/i;

export function isAudioFile(cue) { return cue.kind === 'Video' && !cue.list && AUDIO_FILE.test(cue.source); }

export function kindTag(cue) {
  let tag = t('kind.' + cue.kind);
  if (cue.layers) tag = 'MULTI ' + cue.layers.length;
  else if (cue.list) tag = (cue.kind === 'Image' ? 'PHOTOS ' : 'LIST ') + cue.list.files.length;
  else if (isAudioFile(cue)) tag = 'AUDIO';
  else if (isCall(cue)) tag = t('kind.call');
  else if (cue.source?.startsWith('desk:')) tag = 'SCREEN';
  else if (isTitle(cue)) tag = t('kind.title');
  else if (cue.title) tag = 'SEQ ' + cue.title.frames;
  if (cue.opts?.virtualOf) tag = 'VIRT ' + tag;
  return (cue.iso ? 'ISO ·\u00a0' : '') + tag + (cue.inputLayers?.length ? ' +' + cue.inputLayers.length : '');
}

function kindIcon(cue) {
  if (cue.layers) return 'layers';
  if (cue.list) return cue.kind === 'Image' ? 'photos' : 'list';
  if (isAudioFile(cue)) return 'sound';
  if (isCall(cue)) return 'camera';
  if (cue.title) return 'photos';
  return {
    Image: 'image',
    Pdf: 'file',
    PowerPoint: 'file',
    Video: 'film',
    Canva: 'web',
    Camera: 'camera',
    Stream: 'monitor',
  }[cue.kind];
}

export function pictureFallback(cue) {
  const waiting = ['PowerPoint', 'Pdf'].includes(cue.kind) && cue.health !== 'Error';
  return el('div', { class: 'fallback' }, icon(kindIcon(cue)), waiting && el('span', {}, t('thumbs.generating')));
}

// Has a note stand in a camera's place while that gives no picture. Its element stays in the page, or it would not be
// tried again.
export function noteWhileAway(video, makeNote) {
  video.addEventListener('error', () => {
    if (video.hidden) return;
    const note = makeNote();
    video.hidden = true;
    video.parentNode?.append(note);
    video.addEventListener('playing', () => {
      video.hidden = false;
      note.remove();
    }, { once: true });
  });
}

export function emptyNote(title, text = '', error = false) {
  return el('div', { class: error ? 'empty err' : 'empty' }, el('b', {}, title), text && el('span', {}, text));
}

// A remark ends with what Zuno does about it, such as how far a film's copy is. The name of a file may have dashes, too.
export const remedyOf = remark => remark.includes(': /') ? remark : remark.split(' - ').at(-1);

addTexts({
  'kind.Stream': ['LIVE', 'LIVE'],
  'kind.PowerPoint': ['PPT', 'PPT'],
  'kind.Pdf': ['PDF', 'PDF'],
  'kind.Image': ['IMG', 'ẢNH'],
  'kind.Video': ['MP4', 'MP4'],
  'kind.Canva': ['WEB', 'WEB'],
  'kind.title': ['TITLE', 'TITLE'],
  'kind.call': ['GUEST', 'KHÁCH'],
  'kind.Camera': ['CAM', 'CAM'],
});
