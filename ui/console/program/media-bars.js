// The bars below the two pictures: position, loop and sound of a video, and the address of a web page.

import { addTexts } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, clockText, isCall, S, setClass, setHidden, setText, shownSource, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { holdable, showSlider } from '../common/sliders.js';
import { previewPlayer } from './preview-player.js';
import { togglePreviewPlayer } from './takes.js';
import { animateTimes, timeLeft, videoPosition, whileMoving } from './video-times.js';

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
  animateTimes();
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
    const left = timeLeft(S.engine.program.cue, at);
    setText($('pgmLeft'), at.d ? '-' + clockText(left) : '');
    setClass($('pgmLeft'), 'soon', at.playing && at.d > 0 && left <= 10 && !S.engine.program.info.video?.looped);
    moving ||= at.playing;
  }
  return moving;
}
whileMoving(stepMediaBars);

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
    animateTimes();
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
  startWebBar();
});

// --- Web page in Preview ---

let shownAddress = null;
function drawWebBar(preview) {
  if (S.webInteract && S.webInteract !== S.output?.label) setWebInteract(false);
  const web = preview?.cue.kind === 'Canva' && preview.info.state === 'Ready' && !preview.cue.title &&
    !isCall(preview.cue);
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
  const label = on ? S.output.label : S.webInteract, ch = S.outputs.findIndex(output => output.label === label);
  S.webInteract = on && label;
  setClass($('webInteract'), 'on', on);
  if (ch >= 0) call('web_interact', { ch, on });
}

// A page that was loaded anew knows nothing of the one before, whose web page would keep the keyboard.
when('ready', () => { for (const { ch } of S.outputs) call('web_interact', { ch, on: false }); });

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
  // The page's own window lies over the same button in the tile.
  $('webSignIn').onclick = () => call('open_canva_preview', { url: S.engine.preview.render.url });
  $('webInteract').onclick = () => setWebInteract(!S.webInteract);
  listen('web-interact-ended', label => { if (S.webInteract === label) setWebInteract(false); });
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
