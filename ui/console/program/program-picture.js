// The picture in the Program tile.

import { $, S, setHidden, when } from '../common/core.js';
import { overlayOpen } from '../common/tile-places.js';

// An output window shows itself over the tile: no pictures are needed.
function outputOverTile() {
  if (overlayOpen()) return false;  // it is out of the way
  const output = S.output;
  return Boolean(output?.inTile && !output.aside);
}

function picturePeriod() {
  // Nobody looks, there is nothing to see, or a window over the tile shows the screen itself; a dialog may take that away
  // at any moment.
  if (document.hidden || S.nativeMonitor || !S.engine?.program) return 1000;
  return S.engine?.program?.render?.type === 'video' ? 33 : 50;
}

let wakePicture = null;
let wakeTimer = 0;
function wakeProgramPicture() {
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

when('ready', programPictureLoop);
for (const occasion of ['engine', 'covered']) when(occasion, wakeProgramPicture);

when('start', () => {
  listen('pgm-monitor', on => {
    S.nativeMonitor = Boolean(on);
    wakeProgramPicture();
  });
});
