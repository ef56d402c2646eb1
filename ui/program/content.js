'use strict';
// The pictures of the Program page: drawn by the shared script, with what only Program needs around it. Images are loaded
// ahead, videos are reported to the program, and their sound runs through the cue's effects.

const { keyOf: contentKey, sync, paused, hush, retire, still, discard, subLayers, videoOf } = ZunoPicture;

const build = (spec) =>
  ZunoPicture.build(spec, { image: takeImage, onFileVideo: watchVideo, soundEffects: applyAudioFx });

// --- images that are likely to follow

const preloaded = new Map(); // address -> image element
let following = []; // pages after the one on air
let inPreview = []; // images of the content that is likely to be taken next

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
    const image = ZunoPicture.makeImage(path);
    preloaded.set(address, image);
    image.decode().catch(() => {
      if (preloaded.get(address) === image) preloaded.delete(address);
    });
  }
}

function takeImage(path) {
  const address = fileAddress(path);
  const image = preloaded.get(address) ?? ZunoPicture.makeImage(path);
  preloaded.delete(address);
  return image;
}

// --- late videos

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
