// REC: the button, and what the status bar says of running recordings.

import { addTexts, t } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { $, el, setClass, setText, setTitle, when } from './core.js';
import { confirmBox, toast } from './dialogs.js';
import { call } from './commands.js';
import { drawRecorderTabs } from './recorder-settings.js';

export let castInfo = null;    // the last answer of cast_get; its `config` is what the open dialog edits
export function setCastInfo(info) { castInfo = info; }
export let castStatus = null;

export function recordings() { return (castStatus?.outputs ?? []).filter(output => output.id.startsWith('record:')); }

function longClock(seconds) {
  const two = value => String(Math.floor(value)).padStart(2, '0');
  return two((seconds || 0) / 3600) + ':' + two((seconds || 0) / 60 % 60) + ':' + two((seconds || 0) % 60);
}

function onCast(status) {
  castStatus = status;
  const running = recordings(), allLive = running.every(output => output.state === 'live');
  setClass($('btnRec'), 'on', running.length && allLive);
  setClass($('btnRec'), 'warn', running.length && !allLive);

  let text = '';
  if (running.length) {
    const megabytes = running.reduce((sum, output) => sum + output.bytes, 0) / 1048576;
    text =
      'REC ' +
      longClock(Math.max(...running.map(output => output.secs ?? 0))) +
      (running.length > 1 ? ' ×' + running.length : '') +
      ' · ' +
      (megabytes < 1024 ? megabytes.toFixed(0) + ' MB' : (megabytes / 1024).toFixed(2) + ' GB');
  }
  // The first fault is said in words: nobody hovers over a button during a show.
  const fault = running.find(output => output.error);
  if (fault) text += ' · ' + fault.error;
  const info = $('castInfo');
  setText(info, text);
  setClass(info, 'live', text);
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
  drawHiddenInputs(status.inputs ?? []);
  drawEncoder(status);
  if ($('dlgCastRec').open) drawRecorderTabs();
}

function drawHiddenInputs(inputs) {
  const box = $('castInputs'), key = JSON.stringify(inputs);
  if (box.drawnFor === key) return;
  box.drawnFor = key;
  const step = (key, forward) => call('cast_input_step', { key, forward });
  box.replaceChildren(
    ...inputs.map(({ key, name }) =>
      el(
        'span',
        { title: t('cast.inputTitle') },
        'IN ' + name,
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
        enc: names,
        hw: status.hardware ? 'GPU' : 'CPU',
        fps: status.fps ?? '-',
        audio: status.audio || '-',
      });
  setText($('castEncBar'), text);
  setText($('castEnc'), text);
}

async function toggleRecording() {
  const on = !recordings().length;
  if (!on && !await confirmBox(t('cast.stopTitle'), t('cast.stopRec'), t('cast.stopTitle'))) return;
  const files = recordings().filter(output => output.path && !output.error).map(output => output.path);
  onCast(await call('cast_record', { on }));
  if (!on && files.length) toast(t('cast.recorded', { files: files.join(', ') }), true);
}

function takeCastInfo(info) {
  castInfo = info;
  onCast(info.status);
  return info;
}
export async function loadCastInfo() { return takeCastInfo(await call('cast_get')); }

when('start', () => {
  $('btnRec').onclick = toggleRecording;
  listen('cast', onCast);
});
when('ready', () => invoke('cast_get', {}).then(takeCastInfo).catch(() => {}));

addTexts({
  'cast.rec.title': ['Start or stop recording', 'Bắt đầu hoặc dừng ghi hình'],
  'cast.stopTitle': ['Stop', 'Dừng'],
  'cast.stopRec': ['Stop recording? The file is saved.', 'Dừng ghi hình? Tệp sẽ được lưu.'],
  'cast.recorded': ['Recorded: {files}', 'Đã ghi: {files}'],
  'cast.state.live': ['live', 'đang chạy'],
  'cast.state.connecting': ['connecting', 'đang kết nối'],
  'cast.state.reconnecting': ['reconnecting', 'đang kết nối lại'],
  'cast.state.error': ['error', 'lỗi'],
  'cast.state.stopped': ['stopped', 'đã dừng'],
  'cast.dropped': ['{n} frames dropped', 'mất {n} khung hình'],
  'cast.inputTitle': ['Rendered in the background for a recording', 'Đang dựng ngầm cho bản ghi'],
  'cast.encInfo': [
    'Running: {enc} ({hw}), {fps} fps, audio {audio}',
    'Đang chạy: {enc} ({hw}), {fps} fps, âm thanh {audio}',
  ],
});
