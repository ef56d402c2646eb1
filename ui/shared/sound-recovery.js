'use strict';
// When the machine's sound server goes away, the browser gives up every video that has sound, muted or not. Loaded
// again, such a video plays on where it was: silently until the server is back, and then with its sound.

// Keeps the last picture in the video's place until there is a new one.
function holdPicture(video) {
  if (!video.videoWidth || getComputedStyle(video).visibility === 'hidden') return;
  const picture = document.createElement('canvas');
  picture.width = video.videoWidth;
  picture.height = video.videoHeight;
  picture.getContext('2d').drawImage(video, 0, 0);
  picture.style.cssText = video.style.cssText;
  Object.assign(picture.style, {
    position: 'absolute',
    left: `${video.offsetLeft}px`,
    top: `${video.offsetTop}px`,
    width: `${video.offsetWidth}px`,
    height: `${video.offsetHeight}px`,
    objectFit: getComputedStyle(video).objectFit,
  });
  video.after(picture);
  video.requestVideoFrameCallback(() => requestAnimationFrame(() => picture.remove()));
}

// Before the listeners of the video itself: nothing is wrong with its file.
addEventListener('error', (event) => {
  const video = event.target;
  if (!video.error?.message.startsWith('AUDIO_RENDERER_ERROR')) return;
  if (!video.getAttribute('src') || video.dataset.live) return; // a live stream connects by itself
  event.stopImmediatePropagation();
  const { currentTime, paused } = video;
  holdPicture(video);
  video.load();
  video.currentTime = currentTime;
  if (!paused) video.play().catch((error) => console.warn(`video does not play on: ${error}`));
}, true);
