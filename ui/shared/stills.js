// Small copies of large pictures and films, for those who show many of them. One at a time: each takes memory.

let SMALL_WIDTH = 480;
// After a film's address: the picture half a second after its beginning.
export let FRAME = '#t=0.5';

// The address of the copy; that of the picture itself when it is small already. What has not come after `patience`
// ms fails with nothing.
export function smallStill(address, patience = 30000) {
  return address.endsWith(FRAME) ? smallFrame(address, patience) : smallCopy(address, patience);
}

// By way of the file's bytes: an image element would leave the large picture in the browser's cache.
async function smallCopy(address, patience) {
  const bytes = await new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open('GET', address);
    request.responseType = 'blob';
    request.onload = () => resolve(request.response);
    request.onerror = reject;
    request.timeout = patience;
    request.ontimeout = () => reject();
    request.send();
  });
  const picture = await createImageBitmap(bytes), scale = SMALL_WIDTH / Math.max(picture.width, picture.height);
  const small = scale > 0.5 ? address : await drawSmall(picture, picture.width * scale, picture.height * scale);
  picture.close();
  return small;
}

// A film's picture half a second after its beginning. One player serves all: each would keep memory of its own.
let framePlayer = null;
async function smallFrame(address, patience) {
  const video = framePlayer ??= Object.assign(document.createElement('video'), { preload: 'auto', crossOrigin: 'anonymous' });
  video.muted = true;
  video.src = address;
  try {
    await new Promise((resolve, reject) => {
      video.requestVideoFrameCallback(resolve);
      video.onloadedmetadata = () => video.videoWidth || reject(new Error('there is only sound'));
      video.onerror = reject;
      setTimeout(reject, patience);
    });
    return await drawSmall(video, SMALL_WIDTH, SMALL_WIDTH * video.videoHeight / video.videoWidth);
  } finally {
    video.removeAttribute('src');
    video.load();
  }
}

// Not by way of createImageBitmap, which forgets how the camera was held when it changes the size.
async function drawSmall(picture, width, height) {
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(width);
  canvas.height = Math.round(height);
  const pen = canvas.getContext('2d');
  pen.imageSmoothingQuality = 'medium';
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return URL.createObjectURL(await new Promise(done => canvas.toBlob(done, 'image/webp', 0.85)));
}
