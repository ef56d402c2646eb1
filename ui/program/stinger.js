'use strict';
// Stingers: a video that plays over everything and hides the cut beneath it.

const STINGERS = [{ path: 'stinger', cut: 'stingerCutMs' }, { path: 'stinger2', cut: 'stinger2CutMs' }];
const stingers = [null, null];

// Loads the slot's video ahead, or gives it back when the output has none.
function stingerVideo(slot) {
  const path = settings[STINGERS[slot].path];
  const address = path ? fileAddress(path) : '';
  const loaded = stingers[slot];
  if (loaded?.dataset.src === address) {
    if (loaded.error) loaded.load(); // its drive may be back
    return;
  }
  if (loaded) {
    loaded.pause();
    loaded.remove();
    loaded.removeAttribute('src');
    loaded.load();
  }
  stingers[slot] = null;
  if (!path) return;
  const video = document.createElement('video');
  video.className = 'stinger';
  video.preload = 'auto';
  video.playsInline = true;
  video.dataset.src = address;
  video.dataset.quiet = '1';
  video.style.visibility = 'hidden';
  for (const event of ['loadedmetadata', 'error']) {
    video.addEventListener(event, () => {
      if (video.videoWidth) return;
      invoke('ui_log', { msg: `the stinger has no picture that can be played, use a WebM or an MP4 (H.264): ${path}` }).catch(() => {});
    }, { once: true });
  }
  video.src = address;
  stage.append(video);
  stingers[slot] = video;
}

// Plays the slot's video and calls `cut` once: when it has covered the picture for long enough, or when it cannot.
function runStinger(slot, cut) {
  const video = stingers[slot];
  const cutMs = Math.max(0, settings[STINGERS[slot].cut] ?? 500);
  const timers = [];
  const events = new AbortController();
  let isCut = false;
  const cutOnce = () => {
    if (!isCut) cut();
    isCut = true;
  };
  const end = () => {
    if (events.signal.aborted) return;
    events.abort();
    timers.forEach(clearTimeout);
    cutOnce();
    video.pause();
    video.style.visibility = 'hidden';
  };
  const on = (event, handler) => video.addEventListener(event, handler, { signal: events.signal });
  video.stopStinger?.(); // the same stinger once more, before its end
  video.stopStinger = end;

  stage.append(video); // on top of the other one
  video.muted = ZunoPicture.silent;
  video.currentTime = 0;
  video.style.visibility = '';
  let started = false;
  on('playing', () => {
    if (started) return;
    started = true;
    timers.push(setTimeout(cutOnce, cutMs));
    // Sought while it plays, a video can get stuck: it would lie over the picture until the last limit.
    if (Number.isFinite(video.duration)) timers.push(setTimeout(end, video.duration * 1000 + 1000));
  });
  on('ended', end);
  on('error', end);
  timers.push(setTimeout(() => started || end(), 3000), setTimeout(end, 20000));
  video.play().catch(end);
}
