// The picture in the Program tile, and where the two tiles lie on the screen: the program lays its own windows
// (a test output, a web page in Preview) exactly over them.

import { $, S, setHidden, when } from './core.js';
import { openDialogs } from './dialogs.js';

let TILE_HIDDEN = { x: -32000, y: -32000, w: 640, h: 360 };

// Some desktops draw our windows above everything, so also above a file dialog.
export function overlayOpen() {
  return openDialogs().length > 0 || !$('fsMenu').hidden || Boolean(document.querySelector('.ctxmenu, [picking]'));
}

// An output window shows itself over the tile: no pictures are needed.
function outputOverTile() {
  if (overlayOpen()) return false;  // it is out of the way
  const output = S.output;
  return Boolean(output && output.mode === 'window' && !output.aside && !output.settings.monitor && !output.settings.windowW);
}

function picturePeriod() {
  // Nobody looks, there is nothing to see, or a window over the tile shows the screen itself; a dialog may take that away
  // at any moment.
  if (document.hidden || S.nativeMonitor || !S.engine?.program) return 1000;
  return S.engine?.program?.render?.type === 'video' ? 33 : 50;
}

let wakePicture = null;
let wakeTimer = 0;
export function wakeProgramPicture() {
  clearTimeout(wakeTimer);
  wakeTimer = setTimeout(() => wakePicture?.(), 30);
}

async function programPictureLoop() {
  const canvas = $('pgmFrame'), painter = canvas.getContext('bitmaprenderer');
  for (;;) {
    const begun = performance.now();
    let bitmap = null, failed = false;
    // A screen that was taken off its monitor would show the desktop there, in the end this page itself.
    if (S.engine?.program && !outputOverTile() && !S.output?.released) {
      const box = $('pgmScreen').getBoundingClientRect();
      const size = { w: Math.round(box.width * devicePixelRatio), h: Math.round(box.height * devicePixelRatio) };
      try {
        const bytes = await invoke('program_frame', { ch: S.active, ...size });
        if (bytes?.byteLength) bitmap = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
      } catch { failed = true; }
    }
    if (!failed) {
      if (bitmap) {
        if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
        if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
        painter.transferFromImageBitmap(bitmap);
      }
      setHidden(canvas, !bitmap);
    }
    const rest = Math.max(5, picturePeriod() - (performance.now() - begun));
    await new Promise(done => {
      const timer = setTimeout(done, rest);
      // A change is shown at once, unless nobody looks.
      wakePicture = document.hidden ? null : () => { clearTimeout(timer); done(); };
    });
    wakePicture = null;
  }
}

// --- Tile rectangles ---

let tileSequence = 0;
let lastPreviewTile = '';
let tileTimer = 0;

export async function reportTiles() {
  const sequence = ++tileSequence;
  if (overlayOpen()) wakeProgramPicture();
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
    // Grows across reloads of this page, so that an older page's last report never wins.
    invoke('set_program_anchor', { ...tile, seq: Date.now() * 1000 + sequence % 1000 }).catch(() => {});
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
  programPictureLoop();
});

when('start', () => {
  listen('window-moved', reportTiles);
  listen('pgm-monitor', on => {
    S.nativeMonitor = Boolean(on);
    wakeProgramPicture();
  });
});
