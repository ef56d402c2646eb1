'use strict';
// What the page tells the program about its videos: figures once a second, the position four times a second.

// --- figures of the video on air

const figures = new WeakMap(); // file video -> {video, since, firstFrameMs, presented, maxGapMs, lastFrame}
let watched = null; // those of the video on air
let paintedFrames = 0; // how often the window has painted since the last report
let statsFailureLogged = false;

function watchVideo(video) {
  video.dataset.quiet = '1'; // until it is the Program video
  for (const event of ['loadedmetadata', 'seeked', 'play', 'pause', 'ended', 'synced']) {
    video.addEventListener(event, () => isLiveVideo(video) && reportPosition(video));
  }
  const record = { video, since: performance.now(), firstFrameMs: null, presented: 0, maxGapMs: 0, lastFrame: null };
  figures.set(video, record);
  const onFrame = (now) => {
    record.firstFrameMs ??= now - record.since;
    record.presented++;
    if (record.lastFrame !== null && !video.paused) record.maxGapMs = Math.max(record.maxGapMs, now - record.lastFrame);
    record.lastFrame = now;
    video.requestVideoFrameCallback(onFrame);
  };
  video.requestVideoFrameCallback(onFrame);
  video.addEventListener('error', () => reportStats(record), { once: true });
  const reportNow = (between) => findVideosOnAir().includes(record) && reportStats(record, between);
  // The program goes on with a list, and lets the film be started again.
  video.addEventListener('ended', () => reportNow(false));
  // Until the next second it works out where the film is; a short one has ended by then.
  for (const event of ['playing', 'ratechange']) video.addEventListener(event, () => reportNow(true));
}

// Their marks and ends count, whatever the T-bar shows meanwhile. Of several videos the lowest is the cue's own; a list of
// films above it goes on by its reports, too.
function findVideosOnAir() {
  const videos = current ? [...current.layer.querySelectorAll('video')] : [];
  return videos.flatMap((video) => figures.get(video) ?? []);
}

function countPaint() {
  if (!watched) return;
  paintedFrames++;
  requestAnimationFrame(countPaint);
}

const finite = (value) => (Number.isFinite(value) ? value : 0);

async function reportStats(record, between = false) {
  const { video } = record;
  const quality = video.getVideoPlaybackQuality();
  const stats = {
    playing: !video.paused && !video.ended,
    rate: video.playbackRate || 1,
    time: finite(video.currentTime),
    duration: finite(video.duration),
    width: video.videoWidth,
    height: video.videoHeight,
    total: quality.totalVideoFrames,
    // Beneath its picture effects a video is not painted, and the browser calls all its frames dropped.
    dropped: video.style.visibility === 'hidden' ? 0 : quality.droppedVideoFrames,
    presented: record.presented,
    maxGapMs: Math.round(record.maxGapMs),
    firstFrameMs: record.firstFrameMs === null ? null : Math.max(0, Math.round(record.firstFrameMs)),
    error: hasLostSound(video) ? null : video.error?.code ?? null,
    src: video.src,
    raf: paintedFrames,
    muted: video.muted,
    volume: +video.dataset.volume,
    looped: video.loop,
    above: findVideosOnAir().indexOf(record) > 0,
    between,
    run: video.dataset.run,
  };
  if (!between) record.presented = record.maxGapMs = paintedFrames = 0;
  try {
    await invoke('video_stats', { stats });
  } catch (error) {
    if (statsFailureLogged) return;
    statsFailureLogged = true;
    invoke('ui_log', { msg: 'video_stats: ' + error }).catch(() => {});
  }
}

setInterval(() => {
  const onAir = findVideosOnAir();
  if (onAir.length && !watched) requestAnimationFrame(countPaint);
  watched = onAir[0] ?? null;
  for (const record of onAir) reportStats(record);
}, 1000);

// --- position of the live Program video, for the console

let positionVideo = null;

const isLiveVideo = (video) => video.isConnected && !video.dataset.quiet;

function sendPosition(position) {
  try {
    emitTo('main', 'video-pos', { label: windowLabel, ...position });
  } catch {
    // the console shows no position then
  }
}

function reportPosition(video) {
  positionVideo = video;
  if (!video) return sendPosition({ none: true });
  video.dataset.shown = '1';
  sendPosition({
    t: finite(video.currentTime),
    d: finite(video.duration),
    playing: !video.paused && !video.ended,
    ended: video.ended,
  });
}

setInterval(() => {
  if (!positionVideo) return;
  if (!positionVideo.isConnected) reportPosition(null);
  else if (!positionVideo.paused && isLiveVideo(positionVideo)) reportPosition(positionVideo);
}, 250);

// --- how late a network input is seen: replays show it from its own data, too

setInterval(() => {
  const live = current?.layer.querySelector('video[data-live]');
  const seconds = live && !live.paused && ZunoLive.behind(live);
  if (seconds) invoke('live_delay', { seconds }).catch(() => {});
}, 1000);
