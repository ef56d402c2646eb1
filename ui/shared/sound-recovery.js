'use strict';
// When the machine's sound server goes away, the browser gives up every video that has sound, muted or not. Loaded
// again, such a video plays on where it was: silently until the server is back, and then with its sound. The program runs
// this in pages from elsewhere, too.

// A copy of the video's present picture that fits exactly over the video; null when there is none to be seen.
function copyPicture(video, maxWidth = video.videoWidth) {
  if (!video.videoWidth || getComputedStyle(video).visibility === 'hidden') return null;
  const picture = document.createElement('canvas');
  picture.width = Math.min(video.videoWidth, maxWidth);
  picture.height = Math.round(video.videoHeight * picture.width / video.videoWidth);
  picture.getContext('2d').drawImage(video, 0, 0, picture.width, picture.height);
  picture.style.cssText = video.style.cssText;
  Object.assign(picture.style, {
    position: 'absolute',
    left: `${video.offsetLeft}px`,
    top: `${video.offsetTop}px`,
    width: `${video.offsetWidth}px`,
    height: `${video.offsetHeight}px`,
    objectFit: getComputedStyle(video).objectFit,
  });
  return picture;
}

// Keeps the last picture in the video's place until there is a new one.
function holdPicture(video) {
  const picture = copyPicture(video);
  if (!picture) return;
  video.after(picture);
  video.requestVideoFrameCallback(() => requestAnimationFrame(() => picture.remove()));
}

// A video that the browser has given up plays on where it was.
function loadAgain(video) {
  const { currentTime, paused } = video;
  holdPicture(video);
  video.load();
  video.currentTime = currentTime;
  if (!paused) video.play().catch((error) => console.warn(`video does not play on: ${error}`));
}

// Nothing is wrong with its file then.
const hasLostSound = (video) => Boolean(video.error?.message.startsWith('AUDIO_RENDERER_ERROR'));

// Before the listeners of the video itself.
addEventListener('error', (event) => {
  const video = event.target;
  if (!hasLostSound(video) || !(video.getAttribute('src') || video.querySelector('source'))) return;
  if (video.dataset.live || video.currentSrc.startsWith('blob:')) return; // its page connects it again
  event.stopImmediatePropagation();
  loadAgain(video);
}, true);
