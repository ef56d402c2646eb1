// Where the tiles of Preview and Program lie on the screen: the program lays its own windows (a test output, a web page
// in Preview) exactly over them.

import { $, happened, S, when } from './core.js';
import { openDialogs } from './dialogs.js';

let TILE_HIDDEN = { x: -32000, y: -32000, w: 640, h: 360 };

// Some desktops draw our windows above everything, so also above a file dialog.
export function overlayOpen() {
  return openDialogs().length > 0 || !$('fsMenu').hidden || Boolean(document.querySelector('.ctxmenu, [picking]'));
}

let tileSequence = 0;
let lastPreviewTile = '';
let tileTimer = 0;

export async function reportTiles() {
  const sequence = ++tileSequence;
  if (overlayOpen()) happened('covered');
  const origin = overlayOpen() ? null : await windowRect().catch(() => null);
  // Overtaken while waiting for the window's place: a late answer must not bring a window back over a dialog.
  if (sequence !== tileSequence) return;
  if (!origin && !overlayOpen()) return;
  const place = node => {
    if (!origin) return TILE_HIDDEN;
    const box = node.getBoundingClientRect(), ratio = devicePixelRatio;
    return {
      x: Math.round(origin.x + box.left * ratio), y: Math.round(origin.y + box.top * ratio),
      w: Math.round(box.width * ratio), h: Math.round(box.height * ratio),
    };
  };
  reportProgramTile({ ...place($('pgmScreen')), marked: Boolean($('verticalGuide')) }, sequence);
  const preview = place($('pvwScreen')), text = JSON.stringify(preview);
  if (text !== lastPreviewTile) {
    lastPreviewTile = text;
    invoke('set_preview_anchor', preview).catch(() => {});
  }
}

function reportProgramTile(tile, sequence) {
  const text = JSON.stringify(tile);
  clearTimeout(tileTimer);
  S.anchorPending = null;
  if (text === S.lastAnchor) return;
  const send = () => {
    S.anchorPending = null;
    S.lastAnchor = text;
    // Grows across reloads of this page, so that an older page's last report never wins, and also when the computer's
    // clock is set back.
    const now = Math.floor(performance.timeOrigin + performance.now());
    invoke('set_program_anchor', { ...tile, seq: now * 1000 + sequence % 1000 }).catch(() => {});
  };
  const last = S.lastAnchor ? JSON.parse(S.lastAnchor) : null;
  const near =
    last &&
    last.x > -32000 &&
    tile.x > -32000 &&
    tile.marked === last.marked &&
    ['x', 'y', 'w', 'h'].every(key => Math.abs(last[key] - tile[key]) <= 2);
  if (!near) return send();
  // One or two pixels are rounding: a window must not jitter between them.
  S.anchorPending = text;
  tileTimer = setTimeout(send, 800);
}

when('ready', () => {
  addEventListener('resize', reportTiles);
  // A banner that comes or goes pushes the tiles, whose own size may stay as it is.
  const around = new ResizeObserver(reportTiles);
  for (const part of document.querySelector('.page').children) around.observe(part);
  new MutationObserver(reportTiles).observe(document.body, {
    subtree: true,
    attributes: true,
    attributeFilter: ['open', 'picking'],
  });
  reportTiles();
});

when('start', () => listen('window-moved', reportTiles));
