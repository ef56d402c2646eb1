'use strict';
// Turns a render description into a layer of page elements, keeps it in step with later descriptions and frees it.

let released = false; // the output belongs to another application: no sound

// Same key: the same thing is on screen, and a new description only changes it in place.
function contentKey(spec) {
  switch (spec.type) {
    case 'image':
    case 'video':
      return `${spec.type}:${spec.path}`;
    case 'camera':
      return `camera:${spec.deviceId}|${spec.label}|${spec.width}x${spec.height}@${spec.fps}`;
    case 'stream':
      return `stream:${spec.url}`;
    case 'multi':
      return 'multi:' + spec.items.map((item) => contentKey(item.render)).join('|');
    default:
      return 'black';
  }
}

// --- images that are likely to follow

const preloaded = new Map(); // address -> image element
let following = []; // pages after the one on air
let inPreview = []; // images of the content that is likely to be taken next

function makeImage(path) {
  const image = new Image();
  image.decoding = 'sync'; // shown with its picture or not at all
  image.crossOrigin = 'anonymous'; // the picture effects read its pixels
  image.src = fileAddress(path);
  return image;
}

function preload(paths = []) {
  following = paths;
  loadAhead();
}

function preloadPreview(spec) {
  const imagesOf = ({ type, path, items }) =>
    (type === 'image' ? [path] : type === 'multi' ? items.flatMap((item) => imagesOf(item.render)) : []);
  inPreview = imagesOf(spec);
  loadAhead();
}

function loadAhead() {
  const wanted = new Map([...following, ...inPreview].map((path) => [fileAddress(path), path]));
  for (const [address, image] of preloaded) {
    if (wanted.has(address)) continue;
    image.removeAttribute('src');
    preloaded.delete(address);
  }
  for (const [address, path] of wanted) {
    if (preloaded.has(address)) continue;
    const image = makeImage(path);
    preloaded.set(address, image);
    image.decode().catch(() => {
      if (preloaded.get(address) === image) preloaded.delete(address);
    });
  }
}

function takeImage(path) {
  const address = fileAddress(path);
  const image = preloaded.get(address) ?? makeImage(path);
  preloaded.delete(address);
  return image;
}

// --- building

function makeVideo() {
  const video = document.createElement('video');
  video.playsInline = true;
  video.dataset.quiet = '1'; // until it is the Program video
  return video;
}

function makeFileVideo(address) {
  const video = makeVideo();
  video.crossOrigin = 'anonymous';
  video.preload = 'auto';
  for (const event of ['loadedmetadata', 'seeked', 'play', 'pause', 'ended']) {
    video.addEventListener(event, () => isLiveVideo(video) && reportPosition(video));
  }
  // Loading a source resets the speed.
  for (const event of ['loadedmetadata', 'playing']) {
    video.addEventListener(event, () => {
      const rate = +video.dataset.rate || 1;
      if (video.playbackRate !== rate) video.playbackRate = rate;
    }, { once: true });
  }
  video.src = address;
  watchVideo(video);
  return video;
}

// Puts a new element in the place of a video that is stuck, as soon as it has the same picture.
async function renewVideo(video) {
  const fresh = makeFileVideo(video.src);
  Object.assign(fresh.dataset, video.dataset);
  fresh.style.cssText = video.style.cssText;
  for (const name of ['loop', 'muted', 'volume', 'defaultPlaybackRate', 'currentTime']) fresh[name] = video[name];
  await firstPicture(fresh);
  if (!video.isConnected) {
    fresh.removeAttribute('src');
    return null;
  }
  video.replaceWith(fresh);
  if (!video.paused) fresh.play().catch((error) => console.warn(`video does not play on: ${error}`));
  return fresh;
}

function build(spec) {
  const layer = document.createElement('div');
  layer.className = 'layer';
  if (spec.type === 'image') {
    layer.append(takeImage(spec.path));
  } else if (spec.type === 'video') {
    layer.append(makeFileVideo(fileAddress(spec.path)));
  } else if (spec.type === 'stream') {
    const video = makeVideo();
    layer.append(video);
    ZunoLive.attach(video, spec.url, { muted: spec.muted || released, volume: spec.volume });
  } else if (spec.type === 'camera') {
    const video = makeVideo();
    layer.append(video);
    ZunoCam.attach(video, spec);
  } else if (spec.type === 'multi') {
    for (const item of spec.items) {
      const sub = build(item.render);
      sub.className = 'sub';
      ZunoKey.apply(sub, item.layout);
      layer.append(sub);
    }
  }
  return layer;
}

// Decoded is not enough: a video that takes the screen before its frame has reached the compositor flashes black.
function firstPicture(video) {
  return new Promise((resolve) => {
    const isSilentPicture = () => video.readyState >= 2 && !video.videoWidth; // sound only
    const check = () => (video.error || video.dataset.camError || isSilentPicture()) && resolve();
    for (const event of ['loadeddata', 'error']) video.addEventListener(event, check, { once: true });
    const onFrame = (now, { mediaTime }) => {
      // The wanted frame may be there before the seek reports its end, and a video that stands still sends no other.
      if (video.seeking && Math.abs(mediaTime - video.currentTime) > 0.1) video.requestVideoFrameCallback(onFrame);
      else requestAnimationFrame(() => requestAnimationFrame(resolve));
    };
    video.requestVideoFrameCallback(onFrame);
    video.addEventListener('seeked', () => setTimeout(resolve, 300), { once: true });
    check();
  });
}

// On a busy machine the browser can bring a video's first frames to the screen some time after the page that they belong
// to, and until then shows what lies behind the video: its own picture, not black.
function backVideos(layer) {
  for (const video of layer.querySelectorAll('video')) {
    const picture = copyPicture(video, 960); // a twentieth of the time that the full size takes
    if (!picture || isSeeThrough(picture)) continue;
    picture.className = 'back';
    picture.videoStyle = video.style.cssText;
    video.before(picture);
    setTimeout(() => picture.remove(), 2000);
  }
}

function isSeeThrough(picture) {
  const small = new OffscreenCanvas(16, 9).getContext('2d');
  small.drawImage(picture, 0, 0, 16, 9);
  return small.getImageData(0, 0, 16, 9).data.some((value, i) => i % 4 === 3 && value < 255);
}

const isLive = (spec) => ['camera', 'stream'].includes(spec.type) || !!spec.items?.some((item) => isLive(item.render));

// Every image decoded, every video at its first frame, every picture effect drawn. A camera or a stream may never
// deliver, so the wait for them is short. A file loads or fails: until then, however busy the machine is, the picture
// on air stays.
async function whenReady(layer, spec) {
  const limit = pause(isLive(spec) ? 1500 : 8000);
  const pictures = [...layer.querySelectorAll('img')].map((image) => image.decode().catch(() => {}));
  await Promise.race([Promise.all([...layer.querySelectorAll('video')].map(firstPicture)), limit]);
  await Promise.all(pictures); // without a limit: what has come of an image so far is its upper part, the rest black
  await Promise.race([ZunoKey.ready(layer), limit]);
}

// --- keeping in step

const subLayers = (layer) => [...layer.children].filter((child) => child.classList.contains('sub'));
const videoOf = (box) => box.querySelector(':scope > video');

function setSound(video, spec) {
  video.dataset.muted = spec.muted ? '1' : '';
  video.muted = !!spec.muted || released;
  video.volume = Math.min(1, Math.max(0, (spec.volume ?? 100) / 100));
}

function syncVideo(video, spec, before) {
  if (!video || (spec.type !== 'video' && spec.type !== 'stream')) return;
  setSound(video, spec);
  if (spec.type === 'stream') return;
  applyAudioFx(video, spec.fx ?? null);
  video.loop = !!spec.looped;
  const rate = spec.rate || 1;
  video.dataset.rate = rate;
  video.defaultPlaybackRate = rate;
  if (video.playbackRate !== rate) video.playbackRate = rate;

  const restarted = !!before && before.restart !== spec.restart;
  const sought = !!spec.seek && spec.seek !== before?.seek;
  if (restarted) video.currentTime = 0;
  if (sought) video.currentTime = spec.seekTo || 0;

  // Only the operator starts an ended video again, never a change of volume.
  const asked = !before?.playing || restarted || sought;
  if (spec.playing && video.paused && (!video.ended || asked)) {
    video.play().catch((error) => console.warn(`video does not play: ${error}`));
  } else if (!spec.playing && !video.paused) {
    video.pause();
  }
  if (isLiveVideo(video)) reportPosition(video);
}

function sync(layer, spec, before) {
  if (spec.type !== 'multi') return syncVideo(videoOf(layer), spec, before);
  subLayers(layer).forEach((sub, i) => {
    const { render, layout } = spec.items[i];
    ZunoKey.apply(sub, layout);
    if (render.type === 'multi') sync(sub, render, before?.items?.[i]?.render);
    else syncVideo(videoOf(sub), render, before?.type === 'multi' ? before.items[i]?.render : null);
  });
}

// The same description with its videos standing still at the right place: how content waits for its turn.
function paused(spec) {
  if (spec.type === 'multi') {
    return { ...spec, items: spec.items.map((item) => ({ ...item, render: paused(item.render) })) };
  }
  return spec.type === 'video' ? { ...spec, playing: false } : spec;
}

// --- leaving

function retire(layer) {
  for (const video of layer.querySelectorAll('video')) {
    video.dataset.quiet = '1';
    video.pause();
    ZunoCam.detach(video);
    if (video.dataset.live) ZunoLive.detach(video);
  }
}

// Takes content off the page and gives back its decoders at once, not when the browser next collects.
function discard(layer) {
  retire(layer);
  layer.remove();
  ZunoKey.release(layer);
  for (const video of layer.querySelectorAll('video')) {
    video.removeAttribute('src');
    video.load();
    video.remove(); // the browser keeps a video that had audio effects, and with it whatever it stands in
  }
}
