// REC and STREAM: the buttons, and what the status bar says of everything that goes out.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, el, findCue, happened, setClass, setText, setTitle, when } from '../common/core.js';
import { confirmBox, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';

export let castInfo = null;    // the last answer of cast_get
export let castStatus = null;

function ofKind(kind) { return (castStatus?.outputs ?? []).filter(output => output.kind === kind); }
export function recordings() { return ofKind('recording'); }
export function streams() { return ofKind('stream'); }  // of the STREAM button
export function ndiSends() { return ofKind('ndi'); }  // of the NDI button

// What screens and inputs send by themselves may run all day, and is told of only when something is wrong.
let SENDS = ['ndi', 'ndiSend', 'screenSend', 'screenStream'];
function faultySends() {
  return ['ndiSend', 'screenSend', 'screenStream'].flatMap(ofKind).filter(output => output.error);
}
// What keeps the frame rate and the sound of all that goes out as they are.
export function holdsCapture() { return (castStatus?.outputs ?? []).some(({ kind }) => !SENDS.includes(kind)); }

export function longClock(seconds) {
  const two = value => String(Math.floor(value)).padStart(2, '0');
  return two((seconds || 0) / 3600) + ':' + two((seconds || 0) / 60 % 60) + ':' + two((seconds || 0) % 60);
}

function lightButton(button, outputs) {
  const allLive = outputs.every(output => output.state === 'live');
  setClass(button, 'on', outputs.length && allLive);
  setClass(button, 'warn', outputs.length && !allLive);
}

function recordingText() {
  const running = recordings();
  if (!running.length) return '';
  const megabytes = running.reduce((sum, output) => sum + output.bytes, 0) / 1048576;
  return (
    'REC ' +
    longClock(Math.max(...running.map(output => output.secs ?? 0))) +
    (running.length > 1 ? ' ×' + running.length : '') +
    ' · ' +
    (megabytes < 1024 ? megabytes.toFixed(0) + ' MB' : (megabytes / 1024).toFixed(2) + ' GB')
  );
}

function streamingText() {
  const running = streams(), live = running.filter(output => output.state === 'live').length;
  const kbps = running.reduce((sum, output) => sum + output.kbps, 0);
  return running.length ? `LIVE ${live}/${running.length} · ${(kbps / 1000).toFixed(1)} Mbps` : '';
}

function ndiText() {
  const running = ndiSends();
  return running.length ? t('cast.ndiInfo', { n: running.reduce((sum, output) => sum + output.connections, 0) }) : '';
}

// The recordings of single inputs, as far as they are like the others.
function inputRecordings() {
  return (castStatus?.iso ?? []).map(input => ({
    ...input, name: 'ISO ' + input.name, state: input.error ? 'error' : 'live',
    error: input.error && `ISO "${input.name}": ${input.error}`,
  }));
}
function inputsText() {
  const running = inputRecordings(), megabytes = running.reduce((sum, input) => sum + input.bytes, 0) / 1048576;
  return running.length ? `ISO ×${running.length} · ${megabytes.toFixed(0)} MB` : '';
}

export function onCast(status) {
  castStatus = status;
  lightButton($('btnRec'), recordings());
  lightButton($('btnStream'), streams());
  lightButton($('btnNdi'), ndiSends());

  const running = [...recordings(), ...streams(), ...ndiSends(), ...inputRecordings(), ...faultySends()];
  if (status.recordError) running.push({ name: 'REC', state: 'error', error: status.recordError });  // did not even start
  const figures = [recordingText(), streamingText(), ndiText(), inputsText()].filter(Boolean).join('  |  ');
  let words = '';
  // The first fault is said in words: nobody hovers over a button during a show.
  const fault = running.find(output => output.error);
  if (fault) {
    // Several of these may run: which of them it is stands in front.
    const name = faultySends().includes(fault) ? fault.name + ': ' : '';
    const triesAgain = fault.state === 'reconnecting' && fault.kind !== 'recording';  // a lost copy stays lost
    words = (figures && ' · ') + name + fault.error + (triesAgain ? t('cast.again') : '');
  }
  const info = $('castInfo');
  setText(info.firstChild, figures);
  setText(info.lastChild, words);
  setClass(info, 'live', figures || words);
  setClass(info, 'bad', fault || running.some(output => ['reconnecting', 'error'].includes(output.state)));
  setTitle(
    info,
    running
      .map(output =>
        [
          output.name + ': ' + t('cast.state.' + output.state),
          output.kbps && output.kbps + ' kbps',
          output.dropped && t('cast.dropped', { n: output.dropped }),
          output.error,
          output.path,
        ]
          .filter(Boolean)
          .join('\n'),
      )
      .join('\n\n'),
  );
  drawHiddenInputs((status.inputs ?? []).filter(hasItems));
  drawEncoder(status);
  happened('cast');
}

// Only these can be stepped through: every camera that is sent is here, too.
function hasItems({ key }) {
  const cue = findCue(key.slice('in:'.length));
  return cue && (cue.list || ['Pdf', 'PowerPoint'].includes(cue.kind));
}

function drawHiddenInputs(inputs) {
  const box = $('castInputs'), key = JSON.stringify(inputs);
  if (box.drawnFor === key) return;
  box.drawnFor = key;
  const step = (key, forward) => call('cast_input_step', { key, forward });
  box.style.setProperty('--inputs', inputs.length);
  box.replaceChildren(
    ...inputs.map(({ key, name }) =>
      el(
        'span',
        { title: name + '\n' + t('cast.inputTitle') },
        el('b', {}, 'IN ' + name),
        el(
          'button',
          { class: 'mini square', 'aria-label': t('fs.prev'), onclick: () => step(key, false) },
          icon('left'),
        ),
        el(
          'button',
          { class: 'mini square', 'aria-label': t('fs.next'), onclick: () => step(key, true) },
          icon('right'),
        ),
      ),
    ),
  );
}

function drawEncoder(status) {
  const names = status.encoders?.length ? status.encoders.join(', ') : status.encoder || '…';
  const text = !status.running
    ? ''
    : t('cast.encInfo', {
        enc: names.replaceAll(' (CPU)', ''), // said behind all of them
        hw: status.hardware ? 'GPU' : 'CPU',
        fps: status.fps ?? '-',
        audio: status.audio || '-',
      });
  setText($('castEncBar'), text);
  setTitle($('castEncBar'), text);
  setText($('castEnc'), text);
}

// A recording or a stream takes a moment to start and to end: meanwhile the button says that it was pressed, and takes no
// second press.
export function answering(button, work) {
  setClass(button, 'waiting', true);
  return work.finally(() => setClass(button, 'waiting', false));
}

async function toggleRecording() {
  const on = !recordings().length;
  if (!on && !await confirmBox(t('cast.stopTitle'), t('cast.stopRec'), t('cast.stopTitle'))) return;
  const files = recordings().filter(output => output.path && !output.error).map(output => output.path);
  onCast(await answering($('btnRec'), call('cast_record', { on })));
  if (!on && files.length) toast(t('cast.recorded', { files: files.join(', ') }), true);
}

async function toggleStreaming() {
  const on = !streams().length;
  if (!on && !await confirmBox(t('cast.stopTitle'), t('cast.stopStream'), t('cast.stopTitle'))) return;
  onCast(await answering($('btnStream'), call('cast_stream', { on })));
}

// --- Settings ---

export function takeCastInfo(info) {
  castInfo = info;
  onCast(info.status);
  return info;
}
export async function loadCastInfo() { return takeCastInfo(await call('cast_get')); }

// The dialogs 'rec', 'stream' ... Each opens with the settings just loaded and stores them by saveCast.
export let castDialogs = {};
export async function openCast(kind) {
  await loadCastInfo();
  castDialogs[kind]();
}

// `starting`: the destination that is about to start, ticked or not.
export async function saveCast(config, clearKeys = null, starting = -1) {
  return takeCastInfo(await call('cast_set', { config: raisedCaptureRate(config, starting), clearKeys }));
}

// The pictures are taken once for everybody, at least as often as the fastest one wants them.
function raisedCaptureRate(config, starting) {
  const asking = [
    ...config.recorders.filter(recorder => recorder.enabled),
    ...config.streams.filter((stream, i) => (stream.enabled || i === starting) && !stream.sameAsRecord),
  ];
  const asked = Math.max(config.fps, ...asking.map(({ quality }) => quality.fps || 0));
  return { ...config, fps: asked > config.fps ? [25, 30, 50, 60].find(rate => rate >= asked) ?? 60 : config.fps };
}

when('start', () => {
  $('btnRec').onclick = toggleRecording;
  $('btnStream').onclick = toggleStreaming;
  listen('cast', onCast);
});
when('ready', () => invoke('cast_get', {}).then(takeCastInfo).catch(() => {}));

addTexts({
  'cast.again': [', trying again', ', đang thử lại'],
  'cast.rec.title': ['Start or stop recording', 'Bắt đầu hoặc dừng ghi hình'],
  'cast.stream.title': ['Start or stop streaming', 'Bắt đầu hoặc dừng phát trực tiếp'],
  'cast.stopStream': ['Stop streaming to every destination?', 'Dừng phát tới mọi đích?'],
  'cast.stopTitle': ['Stop', 'Dừng'],
  'cast.stopRec': ['Stop recording? The file is saved.', 'Dừng ghi hình? Tệp sẽ được lưu.'],
  'cast.recorded': ['Recorded: {files}', 'Đã ghi: {files}'],
  'cast.state.live': ['live', 'đang chạy'],
  'cast.state.connecting': ['connecting', 'đang kết nối'],
  'cast.state.reconnecting': ['reconnecting', 'đang kết nối lại'],
  'cast.state.error': ['error', 'lỗi'],
  'cast.state.stopped': ['stopped', 'đã dừng'],
  'cast.ndiInfo': ['NDI {n} receiver(s)', 'NDI {n} máy nhận'],
  'cast.dropped': ['{n} frames dropped', 'mất {n} khung hình'],
  'cast.inputTitle': ['Rendered in the background for a recording', 'Đang dựng ngầm cho bản ghi'],
  'cast.encInfo': [
    'Running: {enc} ({hw}), {fps} fps, audio {audio}',
    'Đang chạy: {enc} ({hw}), {fps} fps, âm thanh {audio}',
  ],
});
