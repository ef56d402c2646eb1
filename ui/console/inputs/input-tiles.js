// The tiles of the inputs that are there, and how large they are.

import { $, LS, S } from '../common/core.js';

export let tiles = new Map();  // cue id -> its element, which keeps the key it was drawn for
export function setTiles(next) { tiles = next; }

export function rootSize() { return parseFloat(getComputedStyle(document.documentElement).fontSize); }

export function listRoom() { return $('inputsPanel').clientHeight - $('inputsPanel').querySelector('header').offsetHeight; }

// Found anew when the tiles or their room change: many ask while the tiles are drawn, and each would lay out the page.
let automatic = '';
export function automaticSize(anew = false) {
  if (anew || !automatic) automatic = innerHeight < 900 || innerWidth < 1500 || !fitMedium() ? 's' : 'm';
  return automatic;
}

// Whether all tiles can be seen at medium size, and the lower area keeps its share of the window: smaller tiles come
// before a smaller Program. As in inputs.css, in rem.
function fitMedium() {
  const room = LS.get('split.bottom') ? listRoom() : innerHeight * 0.34 - 4.4 * rootSize();
  const least = 20, button = 2, gap = 0.8, list = $('cueList').hidden ? $('thumbGrid') : $('cueList');
  const width = list.clientWidth / rootSize() - 2 * gap, height = room / rootSize() - 2 * gap;
  const columns = Math.max(1, Math.floor((width + gap) / (least + gap)));
  const tile = ((width + gap) / columns - gap - 0.4) * 9 / 16 + 2 * button + 2.6;
  return Math.ceil(S.show.cues.length / columns) * (tile + gap) - gap <= height;
}

export function tileSize() {
  const wanted = LS.get('tileSize', 'auto');
  return wanted === 'auto' ? automaticSize() : wanted;
}
