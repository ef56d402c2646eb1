// Where the videos on Program are, and the clock by which everything that shows the time of a video moves.

import { S, when } from '../common/core.js';

// Where a channel's Program video is now. Reports come a few times a second; in between the time runs on, and it
// never steps back for the small difference of the next report.
let shownTimes = {};
export function videoPosition(label) {
  const report = S.vpos[label];
  if (!report) return null;
  let time = report.t;
  if (report.playing) time = Math.min(report.d || Infinity, time + (performance.now() - report.at) / 1000);
  const last = shownTimes[label];
  if (last !== undefined && time < last && last - time < 0.4) time = last;
  shownTimes[label] = time;
  return { t: time, d: report.d || 0, playing: report.playing, ended: report.ended };
}

// How many seconds a film still plays, at its speed, until its end or the mark that ends it.
export function timeLeft(cue, { t, d }) {
  const end = cue?.markOut > 0 && !cue.list ? Math.min(cue.markOut, d) : d;
  return (end - t) / (cue?.speed || 1);
}

function onVideoPosition(report) {
  if (report.none) {
    delete S.vpos[report.label];
    delete shownTimes[report.label];
  } else {
    S.vpos[report.label] = {
      t: report.t,
      d: report.d,
      playing: report.playing,
      ended: report.ended,
      at: performance.now(),
    };
  }
  animateTimes();
}

// What draws such times; each gives true while one of them runs.
let drawings = [];
export function whileMoving(draw) { drawings.push(draw); }

// Ten steps a second look alike to the eye and cost half of what every frame costs.
let timer = 0;
export function animateTimes(delay = 0) {
  clearTimeout(timer);
  timer = setTimeout(drawTimes, delay);
}

function drawTimes() {
  const moving = drawings.map(draw => draw()).some(Boolean);
  if (moving && !document.hidden) animateTimes(100);
}

when('start', () => {
  document.addEventListener('visibilitychange', () => animateTimes());
  listen('video-pos', onVideoPosition);
});
