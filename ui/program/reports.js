'use strict';
// What the page tells the program about its videos: figures once a second, the position four times a second.

// --- figures of the video that was built last

let watched = null; // {video, since, firstFrameMs, presented, maxGapMs, lastFrame, seen}
let paintedFrames = 0; // how often the window has painted since the last report
let statsFailureLogged = false;

function watchVideo(video) {
  const record = { video, since: performance.now(), firstFrameMs: null, presented: 0, maxGapMs: 0, lastFrame: null };
  if (!watched) requestAnimationFrame(countPaint);
  watched = record;
  const onFrame = (now) => {
    if (watched !== record) return;
    record.firstFrameMs ??= now - record.since;
    record.presented++;
    if (record.lastFrame !== null && !video.paused) record.maxGapMs = Math.max(record.maxGapMs, now - record.lastFrame);
    record.lastFrame = now;
    video.requestVideoFrameCallback(onFrame);
  };
  video.requestVideoFrameCallback(onFrame);
  video.addEventListener('error', () => watched === record && reportStats(), { once: true });
}

function countPaint() {
  if (!watched) return;
  paintedFrames++;
  requestAnimationFrame(countPaint);
}

const finite = (value) => (Number.isFinite(value) ? value : 0);

async function reportStats() {
  const record = watched;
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
    error: video.error?.code ?? null,
    src: video.src,
    raf: paintedFrames,
    muted: video.muted,
    volume: video.volume,
    looped: video.loop,
  };
  record.presented = record.maxGapMs = paintedFrames = 0;
  try {
    await invoke('video_stats', { stats });
  } catch (error) {
    if (statsFailureLogged) return;
    statsFailureLogged = true;
    invoke('ui_log', { msg: 'video_stats: ' + error }).catch(() => {});
  }
}

setInterval(() => {
  if (!watched) return;
  if (watched.video.isConnected) watched.seen = true;
  else if (watched.seen) watched = null;
  if (watched?.seen) reportStats();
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
