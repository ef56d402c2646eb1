// Live inputs in small pictures, for tiles and walls: the program decodes each input once, whoever looks. All pictures of
// a page change together, as each change costs as much as all of them.

let TICK_MS = 40;
let PERIOD_MS = 80;
let LOST_MS = 10000;  // an element that never came into the page

let canvases = new Set();
let running = false;

// When whatever moves in the page may change.
export let tick = () => new Promise(done => setTimeout(done, TICK_MS - performance.now() % TICK_MS));

// Shows the input that pages play from that address, in exactly the size that the canvas has in the page. The event
// "loadeddata" tells of its first picture, as with a video.
export function showLive(canvas, address) {
  canvas.classList.add('live');
  canvas.source = { key: decodeURIComponent(new URL(address).pathname.split('/').pop()), since: performance.now() };
  canvases.add(canvas);
  if (!running) follow();
  return canvas;
}
export let liveCanvas = address => showLive(document.createElement('canvas'), address);

// One that gets another size after its context is scaled for ever, which costs a lot of time: then it is replaced.
export function paint(canvas, bitmap) {
  const { width, height } = bitmap;
  if (canvas.painter && (canvas.width !== width || canvas.height !== height)) {
    const fresh = Object.assign(canvas.cloneNode(), { source: canvas.source });
    canvas.replaceWith(fresh);
    if (canvases.delete(canvas)) canvases.add(fresh);
    canvas = fresh;
  }
  if (!canvas.painter) {
    Object.assign(canvas, { width, height });
    canvas.painter = canvas.getContext('bitmaprenderer', { alpha: false });
  }
  canvas.painter.transferFromImageBitmap(bitmap);
  canvas.dispatchEvent(new Event('loadeddata'));
  return canvas;
}

async function fetchPicture(canvas) {
  const { source } = canvas, w = Math.round(canvas.clientWidth * devicePixelRatio), h = Math.round(canvas.clientHeight * devicePixelRatio);
  if (canvas.isConnected) source.seen = true;
  else if (source.seen || performance.now() - source.since > LOST_MS) canvases.delete(canvas);
  if (!w || !h) return null;
  const bytes = await invoke('live_frame', { key: source.key, w, h }).catch(() => null);
  if (!bytes?.byteLength) return null;
  const bitmap = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' })).catch(() => null);
  return bitmap && { canvas, bitmap };
}

async function follow() {
  running = true;
  while (canvases.size) {
    const begun = performance.now();
    const pictures = await Promise.all([...canvases].map(fetchPicture));
    await tick();
    for (const one of pictures) {
      if (one?.canvas.isConnected) paint(one.canvas, one.bitmap);
    }
    await new Promise(done => setTimeout(done, Math.max(10, PERIOD_MS - (performance.now() - begun))));
  }
  running = false;
}
