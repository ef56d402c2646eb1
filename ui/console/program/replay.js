// Instant replay: what has just happened is marked and shown again in slow motion. The panel stands beside the show's
// controls, which go on working while it is open.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import {
  $, clamp, clampInt, el, fileName, fillSelect, LS, redraw, S, setClass, setHidden, setText, setTitle, when,
} from '../common/core.js';
import { call } from '../common/commands.js';
import { openBeside } from '../common/dialogs.js';
import { useTbar } from './transitions.js';

let LAST = [5, 8, 15, 30];  // seconds, a button each
let CHANNELS = [['A', 'A'], ['B', 'B'], ['C', 'C'], ['D', 'D'], ['AB', 'A+B'], ['ALL', 'ALL']];
let replay = { running: false, events: [], inputs: [], cams: [] };
let angles = {};  // event id -> the view chosen for it

async function run(cmd, wish = {}) {
  const nothing = { id: null, secs: null, speed: null, program: null, back: null, angle: null, inputs: null, angles: null };
  takeReplay(await call('replay_cmd', { cmd, ...nothing, ...wish }));
}

function playWish() { return { speed: Number($('rpSpeed').value), back: $('rpBack').checked }; }
function chosenAngles() { return replay.events.map(({ id }) => [id, angles[id] ?? 0]); }
function playMany(cmd) { return run(cmd, { ...playWish(), angles: chosenAngles() }); }
function exportFilm() {
  return run('export', { id: replay.events.some(({ star }) => star) ? 1 : 0, speed: Number($('rpExportSpeed').value), angles: chosenAngles() });
}

// --- The T-bar as speed lever ---

function replayOnProgram() {
  const shown = S.engine?.program?.cue.id;
  return shown && [replay.cue, replay.cueB, replay.cueC, replay.cueD].includes(shown);
}

let wantedSpeed = null, frame = 0;
useTbar(value => {
  if (LS.get('rpTbar') !== '1' || !replayOnProgram()) return false;
  if (value === null) return true;
  wantedSpeed = Math.max(0.1, value / 100);
  frame ||= requestAnimationFrame(() => {
    frame = 0;
    run('speed', { speed: wantedSpeed });
  });
  return true;
});

// --- The panel ---

function eventRow(event) {
  const many = event.angles.length > 1;
  const select = many && el('select', { title: t('rp.angle') }, ...event.angles.map(({ name }, i) => el('option', { value: i }, name)));
  if (many) {
    select.value = clamp(angles[event.id] ?? 0, 0, event.angles.length - 1);
    select.onchange = () => { angles[event.id] = Number(select.value); };
  }
  const play = program => run('play', { id: event.id, ...playWish(), program, angle: angles[event.id] ?? 0 });
  return el(
    'li',
    { 'data-event': event.id },
    el('button', {
      class: event.star ? 'star on' : 'star', title: t('rp.star'), 'aria-pressed': String(event.star),
      onclick: () => run('star', { id: event.id }),
    }, event.star ? '★' : '☆'),
    el('span', { title: event.name }, event.name),
    el('small', {}, t('rp.secs', { n: event.secs.toFixed(1) })),
    select,
    many && el('button', { title: t('rp.allAngles'), onclick: () => run('angles', { id: event.id, ...playWish() }) }, '⟳'),
    el('button', { class: 'word', title: t('rp.preview.title'), onclick: () => play(false) }, 'PVW'),
    el('button', {
      class: 'word', title: t('rp.program.title'), onclick: () => play(true),
      onpointerenter: () => run('open', { id: event.id, angle: angles[event.id] ?? 0 }),  // it is on air sooner then
    }, '▶ PGM'),
    el('button', { title: t('rp.delete'), onclick: () => run('delete', { id: event.id }) }, icon('close')),
  );
}

function drawEvents() {
  const list = $('rpEvents'), key = JSON.stringify([replay.events.map(({ id, star, angles }) => [id, star, angles.length])]);
  if (list.drawnFor === key) return;
  list.drawnFor = key;
  redraw(list, [...replay.events].reverse().map(eventRow));
  if (!replay.events.length) list.append(el('li', { class: 'empty' }, t('rp.empty')));
}

function drawAngles() {
  const box = $('rpCams');
  if (box.contains(document.activeElement)) return;
  const cues = S.show.cues.filter(cue => cue.kind === 'Stream' || cue.kind === 'Camera');
  const held = cue => replay.cams.find(({ name }) => name === cue.displayName);
  const key = JSON.stringify([cues.map(cue => [cue.id, cue.displayName, Math.floor(held(cue)?.buffered ?? -1)]), replay.inputs]);
  if (box.drawnFor === key) return;
  box.drawnFor = key;
  box.replaceChildren(...cues.map(cue => {
    const tick = el('input', { type: 'checkbox', value: cue.id, checked: replay.inputs.includes(cue.id) });
    tick.onchange = () => run('inputs', { inputs: [...box.querySelectorAll('input:checked')].map(input => input.value) });
    const cam = held(cue);
    return el('label', {}, tick, el('span', {}, cue.displayName + (cam ? ` · ${t('rp.secs', { n: Math.floor(cam.buffered) })}` : '')));
  }));
  if (!cues.length) box.append(el('p', { class: 'note' }, t('rp.noCams')));
}

function exportText({ running, pct, error, path, secs }) {
  if (running) return t('rp.exporting', { p: Math.round(pct) });
  return error ? t('rp.exportFailed', { e: error }) : t('rp.exported', { f: fileName(path), s: secs.toFixed(1) });
}

function takeReplay(news) {
  replay = S.replay = news;  // scripts are told, too
  setText($('btnReplay'), replay.running ? 'REPLAY ●' : 'REPLAY');
  setClass($('btnReplay'), 'on', replay.running);
  if (!$('dlgReplay').open) return;
  const starred = replay.events.filter(({ star }) => star).length;
  setText($('rpStart'), t(replay.running ? 'rp.stop' : 'rp.start'));
  setClass($('rpIn'), 'on', replay.markIn);
  setText($('rpHighlights'), t('rp.highlights', { n: starred }));
  setText($('rpStatus'), replay.running
    ? t('rp.recording', { s: Math.floor(replay.buffered), max: replay.secs })
    : t('rp.off', { mb: Math.ceil(replay.memory / 1e6) }));
  setText($('rpExportStatus'), replay.export ? exportText(replay.export) : '');
  setTitle($('rpExportStatus'), replay.export?.path ?? '');
  if (document.activeElement !== $('rpSecs')) $('rpSecs').value = replay.secs;
  if (document.activeElement !== $('rpChannel')) $('rpChannel').value = replay.channel;
  drawEvents();
  drawAngles();
}

const load = () => invoke('replay_get').then(takeReplay).catch(() => {});

// A second call closes the panel.
export async function openReplay() {
  const panel = $('dlgReplay');
  if (panel.open) return panel.close();
  openBeside(panel);
  $('rpTbar').checked = LS.get('rpTbar') === '1';
  await load();
}

$('castInfo').insertAdjacentHTML('beforebegin', `
  <button id="btnReplay" class="mini" data-i18n-title="rp.btn.title">REPLAY</button>`);

document.querySelector('.bottom').insertAdjacentHTML('beforeend', `
  <dialog id="dlgReplay" class="beside">
    <header><b data-i18n="rp.title"></b><span id="rpStatus" class="dim grow" role="status"></span>
      <button id="rpClose" class="mini square" data-icon="close" data-i18n-title="common.close"></button></header>
    <div class="rp-rows">
      <div><button id="rpStart"></button>
        <label><input id="rpSecs" type="number" min="10" max="600" step="10" data-i18n-title="rp.length">
          <span data-i18n="rp.unit"></span></label>
        <span class="grow"></span><button id="rpIn" data-i18n-title="rp.in.title">MARK IN</button>
        <button id="rpOut" data-i18n-title="rp.out.title">MARK OUT</button></div>
      <div id="rpLast"></div>
      <div><select id="rpSpeed" data-i18n-title="rp.speed"></select>
        <label><input id="rpBack" type="checkbox" checked><span data-i18n="rp.back"></span></label>
        <span class="grow"></span><button id="rpHighlights" class="accent"></button>
        <button id="rpAll" data-i18n="rp.all"></button></div>
    </div>
    <ol id="rpEvents" class="file-rows"></ol>
    <details><summary data-i18n="rp.more"></summary><div class="rp-rows">
      <div><span data-i18n="rp.channel"></span><select id="rpChannel"></select>
        <label><input id="rpTbar" type="checkbox"><span data-i18n="rp.tbar"></span></label></div>
      <div><button id="rpExport" data-i18n="rp.export"></button><select id="rpExportSpeed" data-i18n-title="rp.speed"></select>
        <span id="rpExportStatus" class="dim grow"></span></div>
      <p class="note" data-i18n="rp.cams"></p>
      <div id="rpCams" class="checks"></div>
    </div></details>
  </dialog>
`);

when('start', () => {
  const speeds = [[0.25, '25 %'], [0.5, '50 %'], [0.75, '75 %'], [1, '100 %']];
  fillSelect($('rpSpeed'), speeds, 0.5);
  fillSelect($('rpExportSpeed'), speeds, 1);
  fillSelect($('rpChannel'), CHANNELS, 'A');
  $('rpLast').replaceChildren(...LAST.map(secs =>
    el('button', { title: t('rp.last.title'), 'data-last': secs, onclick: () => run('last', { secs }) })));
  $('btnReplay').onclick = openReplay;
  $('rpClose').onclick = () => $('dlgReplay').close();
  $('rpStart').onclick = () => run(replay.running ? 'stop' : 'start');
  $('rpIn').onclick = () => run('in');
  $('rpOut').onclick = () => run('out');
  $('rpSecs').onchange = () => run('secs', { secs: clampInt($('rpSecs').value, 10, 600, replay.secs) });
  $('rpHighlights').onclick = () => playMany('highlights');
  $('rpAll').onclick = () => playMany('all');
  $('rpExport').onclick = exportFilm;
  $('rpChannel').onchange = () => run('channel', { inputs: [$('rpChannel').value] });
  $('rpTbar').onchange = () => LS.set('rpTbar', $('rpTbar').checked ? '1' : '');
  listen('replay', takeReplay);
  setInterval(() => { if ($('dlgReplay').open) load(); }, 1000);
});
when('ready', load);
when('language', () => {
  for (const button of $('rpLast').children) {
    setText(button, t('rp.last', { n: button.dataset.last }));
    setTitle(button, t('rp.last.title'));
  }
  delete $('rpEvents').drawnFor;
  delete $('rpCams').drawnFor;
  takeReplay(replay);
});

addTexts({
  'rp.btn.title': ['Show again what has just happened', 'Phát lại điều vừa diễn ra'],
  'rp.title': ['Replay', 'Phát lại'],
  'rp.start': ['● Start buffer', '● Bật bộ đệm'],
  'rp.stop': ['■ Stop', '■ Dừng'],
  'rp.length': ['How much is kept', 'Giữ lại bao lâu'],
  'rp.unit': ['s', 'giây'],
  'rp.in.title': ['An event begins now', 'Sự kiện bắt đầu từ bây giờ'],
  'rp.out.title': ['The event ends now', 'Sự kiện kết thúc bây giờ'],
  'rp.last': ['LAST {n} s', '{n} GIÂY QUA'],
  'rp.last.title': ['Makes an event of what has just happened', 'Tạo sự kiện từ điều vừa diễn ra'],
  'rp.speed': ['Speed', 'Tốc độ'],
  'rp.back': ['Back to live', 'Quay về trực tiếp'],
  'rp.highlights': ['▶ Highlights ({n})', '▶ Highlight ({n})'],
  'rp.all': ['▶ All events', '▶ Tất cả sự kiện'],
  'rp.more': ['Angles, channels, export', 'Góc máy, kênh, xuất tệp'],
  'rp.channel': ['Play on', 'Phát trên'],
  'rp.tbar': ['T-bar = slow motion', 'T-bar = quay chậm'],
  'rp.export': ['Export as one film', 'Xuất thành một video'],
  'rp.exporting': ['Exporting… {p} %', 'Đang xuất… {p} %'],
  'rp.exported': ['Saved {f} ({s} s)', 'Đã lưu {f} ({s} giây)'],
  'rp.exportFailed': ['Export failed: {e}', 'Xuất lỗi: {e}'],
  'rp.cams': ['Inputs that are kept as further angles:', 'Input được giữ thêm làm góc máy khác:'],
  'rp.noCams': [
    'Cameras and network inputs of the show appear here.',
    'Camera và input mạng của chương trình sẽ hiện ở đây.',
  ],
  'rp.star': ['Highlight', 'Highlight'],
  'rp.secs': ['{n} s', '{n} giây'],
  'rp.angle': ['Angle', 'Góc máy'],
  'rp.allAngles': ['Every angle, one after the other', 'Lần lượt mọi góc máy'],
  'rp.preview.title': ['Into Preview', 'Đưa vào Preview'],
  'rp.program.title': ['On air at once', 'Lên hình ngay'],
  'rp.delete': ['Delete the event', 'Xoá sự kiện'],
  'rp.empty': [
    'While the buffer runs, every press of LAST makes an event that can be shown again.',
    'Khi bộ đệm đang chạy, mỗi lần bấm nút GIÂY QUA sẽ tạo một sự kiện để phát lại.',
  ],
  'rp.recording': ['Recording · {s} / {max} s in the buffer', 'Đang ghi · {s} / {max} giây trong bộ đệm'],
  'rp.off': ['Buffer off; it takes {mb} MB of memory', 'Bộ đệm tắt; cần {mb} MB bộ nhớ'],
});
