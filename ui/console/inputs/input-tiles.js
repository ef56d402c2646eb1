// The tiles of the inputs that are there, and how large they are.

import { $, LS, S } from '../common/core.js';

export let tiles = new Map();  // cue id -> its element, which keeps the key it was drawn for
export function setTiles(next) { tiles = next; }

// Found anew when the tiles or their room change: many ask while the tiles are drawn, and each would lay out the page.
let automatic = '';
export function automaticSize(anew = false) {
  if (anew || !automatic) {
    const small = innerHeight < 900 || innerWidth < 1500 || (!fits(TILE_SIZES.m) && fits(TILE_SIZES.s));
    automatic = small ? 's' : 'm';
  }
  return automatic;
}

// As in inputs.css, in rem: the least width of a tile, the height of a row of its buttons, and the gap between tiles.
let TILE_SIZES = { s: [14.8, 1.8, 0.6], m: [20, 2, 0.8] };

// Whether all tiles can be seen without scrolling.
function fits([least, button, gap]) {
  const rem = parseFloat(getComputedStyle(document.documentElement).fontSize);
  const list = $('cueList').hidden ? $('thumbGrid') : $('cueList');
  const width = list.clientWidth / rem - 2 * gap, height = list.clientHeight / rem - 2 * gap;
  const columns = Math.max(1, Math.floor((width + gap) / (least + gap)));
  const tile = ((width + gap) / columns - gap - 0.4) * 9 / 16 + 2 * button + 2.6;
  return Math.ceil((S.show.cues.length + 1) / columns) * (tile + gap) - gap <= height;
}
export function tileSize() {
  const wanted = LS.get('tileSize', 'auto');
  return wanted === 'auto' ? automaticSize() : wanted;
}
