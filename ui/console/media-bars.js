// The bars below the two pictures: position, loop and sound of a video, and the address of a web page.

import { addTexts } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { $, clockText, paintRange, S, setClass, setHidden, setText, shownSource, when } from './core.js';
import { call } from './commands.js';
import { previewPlayer } from './buses.js';
import { drawStripTimes } from './screens.js';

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

// Where a film ends: at its mark, when it has one.
export function endOf(cue, length) {
  return cue?.markOut > 0 && !cue.list ? Math.min(cue.markOut, length) : length;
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
  animateMediaBars();
}

// A slider that the operator holds is not overwritten.
let heldSliders = new Set();
export function showSlider(input, value) {
  if (heldSliders.has(input)) return;
  input.value = value;
  paintRange(input);
}
export function holdable(input, moved, released = moved) {
  input.addEventListener('pointerdown', () => heldSliders.add(input));
  for (const end of ['pointerup', 'pointercancel']) {
    input.addEventListener(end, () => setTimeout(() => heldSliders.delete(input), 300));
  }
  input.addEventListener('input', () => { paintRange(input); moved(Number(input.value)); });
  input.addEventListener('change', () => released(Number(input.value)));
}

// Sends at most every 150 ms while a seek bar moves.
function seekSender(send) {
  let last = 0;
  return value => {
    if (performance.now() - last < 150) return;
    last = performance.now();
    send(value);
  };
}

export function drawMediaBars() {
  const preview = S.engine?.preview, program = S.engine?.program;
  const programVideo = program?.render?.type === 'video', player = previewPlayer();
  setHidden($('pgmVideo'), !programVideo);
  setHidden($('pvwVideo'), !player);
  if (programVideo) {
    const video = program.info.video ?? {};
    setClass($('pgmLoop'), 'on', video.looped);
    const mute = $('pgmMute'), name = video.muted ? 'muted' : 'sound';
    if (mute.shows !== name) {
      mute.shows = name;
      mute.replaceChildren(icon(name));
      setClass(mute, 'on', video.muted);
    }
    showSlider($('pgmVolume'), video.volume ?? 100);
  }
  if (player) {
    player.loop = Boolean(preview.render.looped);
    setClass($('pvwLoop'), 'on', preview.info.video?.looped ?? player.loop);
  }
  drawWebBar(preview);
  animateMediaBars();
}

// Ten steps a second look alike to the eye and cost half of what every frame costs.
let barsTimer = 0;
export function animateMediaBars(delay = 0) {
  clearTimeout(barsTimer);
  barsTimer = setTimeout(stepMediaBars, delay);
}

function stepMediaBars() {
  const player = previewPlayer();
  let moving = false;
  if (player) {
    const end = player.duration < Infinity ? player.duration : 0;  // a browser's recording does not say how long it is
    const length = end || 1;
    if ($('pvwSeek').max !== String(length)) $('pvwSeek').max = length;
    showSlider($('pvwSeek'), player.currentTime);
    setText($('pvwTime'), clockText(player.currentTime));
    setText($('pvwLeft'), end ? '-' + clockText(length - player.currentTime) : '');
    const name = player.paused ? 'play' : 'pause', button = $('pvwPlay');
    if (button.shows !== name) {
      button.shows = name;
      button.replaceChildren(icon(name));
    }
    moving = !player.paused;
  }
  if (!$('pgmVideo').hidden && S.output) {
    const at = videoPosition(S.output.label) ?? { t: 0, d: 0, playing: false };
    const length = at.d || 1;
    if ($('pgmSeek').max !== String(length)) $('pgmSeek').max = length;
    showSlider($('pgmSeek'), at.t);
    setText($('pgmTime'), clockText(at.t));
    const left = endOf(S.engine.program.cue, at.d) - at.t;
    setText($('pgmLeft'), at.d ? '-' + clockText(left) : '');
    setClass($('pgmLeft'), 'soon', at.playing && at.d > 0 && left <= 10 && !S.engine.program.info.video?.looped);
    moving ||= at.playing;
  }
  moving = drawStripTimes() || moving;
  if (moving && !document.hidden) animateMediaBars(100);
}

when('start', () => {
  const control = (program, op, cue = null) => call('video_ctl', { ch: S.active, program, op, cue });
  const onProgram = op => control(true, op, S.engine?.program?.cue.id ?? null);

  const seekProgram = t => control(true, { op: 'seek', t });
  holdable($('pgmSeek'), seekSender(seekProgram), seekProgram);
  $('pgmLoop').onclick = () => onProgram({ op: 'loop', on: !S.engine.program.info.video?.looped });
  $('pgmMute').onclick = () => onProgram({ op: 'mute', on: !S.engine.program.info.video?.muted });
  holdable($('pgmVolume'), v => onProgram({ op: 'volume', v }), () => {});

  const seekPreview = t => control(false, { op: 'seek', t });
  const sendPreview = seekSender(seekPreview);
  const movePlayer = time => {
    const player = previewPlayer();
    if (player) player.currentTime = time;
    animateMediaBars();
  };
  holdable(
    $('pvwSeek'),
    time => {
      movePlayer(time);
      sendPreview(time);
    },
    time => {
      movePlayer(time);
      seekPreview(time);
    },
  );
  $('pvwPlay').onclick = togglePreviewPlayer;
  $('pvwLoop').onclick = () => {
    const player = previewPlayer();
    if (!player) return;
    const on = !(S.engine.preview.info.video?.looped ?? player.loop);
    player.loop = on;
    control(false, { op: 'loop', on });
  };
  document.addEventListener('visibilitychange', () => animateMediaBars());
  listen('video-pos', onVideoPosition);
  startWebBar();
});

export function togglePreviewPlayer() {
  const player = previewPlayer();
  if (!player) return;
  if (player.paused) player.play().catch(() => {});
  else player.pause();
  animateMediaBars();
}

// --- Web page in Preview ---

let shownAddress = null;
function drawWebBar(preview) {
  const web = preview?.cue.kind === 'Canva' && preview.info.state === 'Ready' && !preview.cue.title;
  setHidden($('pvwWeb'), !web);
  setClass($('pvwBus'), 'web', web);
  if (!web) {
    shownAddress = null;
    if (S.webInteract) setWebInteract(false);
    return;
  }
  if (preview.cue.source !== shownAddress && document.activeElement !== $('webUrl')) {
    shownAddress = preview.cue.source;
    $('webUrl').value = shownSource(shownAddress);
  }
}

function setWebInteract(on) {
  S.webInteract = on;
  setClass($('webInteract'), 'on', on);
  call('web_interact', { ch: S.active, on });
}

function startWebBar() {
  const navigate = action => call('web_nav', { ch: S.active, preview: true, action });
  $('webBack').onclick = () => navigate('back');
  $('webForward').onclick = () => navigate('forward');
  $('webReload').onclick = () => navigate('reload');
  const go = () => {
    const typed = $('webUrl').value.trim(), cue = S.engine?.preview?.cue;
    // The field shows passwords masked; unchanged, it means the address as it is.
    const url = cue && typed === shownSource(cue.source) ? cue.source : typed;
    if (url && cue) call('set_web_url', { ch: S.active, cue: cue.id, url });
    $('webUrl').blur();
  };
  $('webGo').onclick = go;
  $('webUrl').onkeydown = event => {
    event.stopPropagation();
    if (event.key === 'Enter') go();
  };
  $('webInteract').onclick = () => setWebInteract(!S.webInteract);
}

addTexts({
  'vbar.pvwPlay.title': ['Play or pause in Preview', 'Phát hoặc dừng trong Preview'],
  'vbar.pvwSeek.title': ['Program starts from here', 'Program sẽ bắt đầu từ đây'],
  'vbar.pgmSeek.title': ['Position on Program', 'Vị trí trên Program'],
  'vbar.remaining.title': ['Time left', 'Thời gian còn lại'],
  'vbar.loop.title': ['Loop', 'Lặp lại'],
  'vbar.mute.title': ['Sound on or off', 'Bật hoặc tắt tiếng'],
  'vbar.volume.title': ['Volume on Program', 'Âm lượng trên Program'],
  'web.back': ['Back', 'Quay lại'],
  'web.forward': ['Forward', 'Tiến tới'],
  'web.reload': ['Reload', 'Tải lại'],
  'web.url': ['Address of the web page', 'Địa chỉ trang web'],
  'web.go': ['Go', 'Mở'],
  'web.interact': ['Interact', 'Thao tác'],
  'web.interact.title': [
    'Keyboard and mouse go to the web page in Preview',
    'Bàn phím và chuột điều khiển trang web trong Preview',
  ],
});
