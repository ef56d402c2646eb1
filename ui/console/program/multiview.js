// The two monitor walls: the MULTIVIEW button switches the first one, its dialog sets both.

import { addTexts, t } from '../../shared/i18n.js';
import { $, chName, choose, clampInt, fillSelect, LS, S, setClass, setHidden, setText, when } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { monitorLabel } from './screens.js';
import { editBoxes, editedBoxes, EDITOR } from './wall-editor.js';

let LAYOUTS = ['pp8', 'pp18', 'pp32', 'pgmbig', 'grid9', 'grid16', 'pp', 'auto', 'widepgm', 'wide', 'strip', 'tall', 'custom'];
// These fill a wall of any shape by themselves.
let ADAPTIVE = ['auto', 'widepgm', 'wide', 'strip', 'tall'];
let CHECKS = { mvLabels: 'labels', mvClock: 'clock', mvMeters: 'meters', mvStatus: 'status', mvRegion: 'region' };
let NUMBERS = { mvX: 'rx', mvY: 'ry', mvW: 'rw', mvH: 'rh' };

let wall = null;  // what the dialog shows: {idx, config, monitors}

let first = null;  // how the first wall is set

async function readFirst() {
  first = (await invoke('multiview_get', { idx: 0 }).catch(() => null))?.config ?? first;
  drawButton();
}

// A wall whose monitor was unplugged is nowhere to be seen.
function drawButton() {
  if (!first || !S.output) return;
  const { mode, monitor } = first;
  const gone = mode === 'fullscreen' && monitor && !S.output.monitors.some(({ device }) => device === monitor);
  setClass($('btnMv'), 'on', mode !== 'off' && !gone);
  setClass($('btnMv'), 'warn', gone);
  setText($('btnMv'), 'MULTIVIEW' + (gone ? ' · ' + t('mvw.gone') : ''));
}
when('outputs', drawButton);

// None that the audience sees, the console's when there is no other.
function freeMonitor(monitors) {
  const taken = S.outputs.filter(({ mode }) => mode !== 'window').map(({ device }) => device);
  const { consoleMonitor } = S.output;
  return monitors.find(({ device }) => device !== consoleMonitor && !taken.includes(device)) ??
    monitors.find(({ device }) => device === consoleMonitor) ?? monitors[0];
}

async function toggleWall() {
  const { config } = await call('multiview_get', { idx: 0 });
  const mode = config.mode === 'off' ? LS.get('mvLastMode', 'window') : 'off';
  await call('multiview_set', { idx: 0, config: { ...config, mode } });
}

async function showWall(idx) {
  wall = { idx, ...await call('multiview_get', { idx }) };
  const { config, monitors } = wall;
  for (const tab of $('mvTabs').children) setClass(tab, 'on', Number(tab.dataset.idx) === idx);
  choose($('mvMode'), config.mode);
  fillSelect($('mvMonitor'), monitors.map(monitor => [monitor.device, monitorLabel(monitor)]), config.monitor || freeMonitor(monitors)?.device);
  fillSelect($('mvLayout'), LAYOUTS.map(name => [name, t('mvw.l.' + name)]), config.layout);
  fillSelect($('mvChannel'), S.outputs.map((_, ch) => [ch, chName(ch)]), config.channel);
  choose($('mvFit'), config.fit);
  $('mvFirst').value = config.firstInput + 1;
  editBoxes(config.boxes);
  for (const [id, name] of Object.entries(CHECKS)) $(id).checked = config[name];
  const monitor = chosenMonitor();
  for (const [id, name] of Object.entries(NUMBERS)) {
    $(id).value = config[name] || { rw: monitor?.w, rh: monitor?.h }[name] || 0;
  }
  drawForm();
}

function chosenMonitor() { return wall.monitors.find(monitor => monitor.device === $('mvMonitor').value); }

function drawForm() {
  const full = $('mvMode').value === 'fullscreen', monitor = chosenMonitor();
  setHidden($('mvFullPart'), !full);
  setHidden($('mvRegionRow'), !$('mvRegion').checked);
  setHidden($('mvFitRow'), ADAPTIVE.includes($('mvLayout').value));
  setHidden($('mvCustom'), $('mvLayout').value !== 'custom');
  setHidden($('mvChannelRow'), S.outputs.length < 2);
  const taken = S.outputs.some(output => output.settings.monitor && output.settings.monitor === monitor?.device);
  const covers = monitor?.device === S.output.consoleMonitor;
  $('mvNote').textContent = !full ? '' : taken ? t('mvw.clash') : covers ? t('mvw.primary') : '';
}

async function saveWall() {
  const { config: now } = await call('multiview_get', { idx: wall.idx });  // its window may have been moved meanwhile
  const config = { ...now, mode: $('mvMode').value, layout: $('mvLayout').value, fit: $('mvFit').value };
  if (config.mode === 'fullscreen') config.monitor = $('mvMonitor').value;
  if (config.layout === 'custom') config.boxes = editedBoxes();
  config.channel = Number($('mvChannel').value) || 0;
  config.firstInput = clampInt($('mvFirst').value, 1, 999, 1) - 1;
  for (const [id, name] of Object.entries(CHECKS)) config[name] = $(id).checked;
  for (const [id, name] of Object.entries(NUMBERS)) config[name] = clampInt($(id).value, ['rw', 'rh'].includes(name) ? 16 : 0, 16384, 0);
  if (wall.idx === 0 && config.mode !== 'off') LS.set('mvLastMode', config.mode);
  await call('multiview_set', { idx: wall.idx, config });
}

export async function openMultiview(idx = 0) {
  await showWall(idx);
  if (await openDialog('dlgMultiview') === 'ok') await saveWall();
}

$('castInfo').insertAdjacentHTML('beforebegin', `
  <span class="group"><button id="btnMv" class="mini" data-i18n-title="mvw.btn.title">MULTIVIEW</button><button
      id="btnMvCfg" class="mini square" data-icon="settings" data-i18n-title="mvw.cfg"></button></span>`);

addDialog('dlgMultiview', { title: 'mvw.cfg' }, `
  <div class="body form">
    <div class="tabs" role="tablist" id="mvTabs"><button type="button" role="tab" data-idx="0">Multiview 1</button><button
        type="button" role="tab" data-idx="1">Multiview 2</button></div>
    <label class="field"><span data-i18n="mvw.mode"></span><select id="mvMode">
      <option value="off" data-i18n="mvw.mode.off"></option><option value="window" data-i18n="mvw.mode.window"></option>
      <option value="fullscreen" data-i18n="mvw.mode.full"></option></select></label>
    <div id="mvFullPart" class="form">
      <label class="field"><span data-i18n="mvw.monitor"></span><select id="mvMonitor"></select></label>
      <div class="checks"><label><input id="mvRegion" type="checkbox"><span data-i18n="mvw.region"></span></label></div>
      <div class="field" id="mvRegionRow"><span data-i18n="mvw.place"></span><div class="row">
        <input id="mvX" type="number" min="0" aria-label="X"><input id="mvY" type="number" min="0" aria-label="Y">
        <input id="mvW" type="number" min="16" data-i18n-title="mvw.rw"><input id="mvH" type="number" min="16"
            data-i18n-title="mvw.rh"></div></div>
      <label class="field" id="mvFitRow"><span data-i18n="mvw.fit"></span><select id="mvFit">
        <option value="fit" data-i18n="mvw.fit.fit"></option><option value="stretch"
            data-i18n="mvw.fit.stretch"></option></select></label>
    </div>
    <label class="field"><span data-i18n="mvw.layout"></span><select id="mvLayout"></select></label>${EDITOR}
    <label class="field" id="mvChannelRow"><span data-i18n="mvw.channel"></span><select id="mvChannel"></select></label>
    <label class="field"><span data-i18n="mvw.first"></span><input id="mvFirst" type="number" min="1" max="999"></label>
    <div class="checks"><label><input id="mvLabels" type="checkbox"><span data-i18n="mvw.labels"></span></label>
      <label><input id="mvClock" type="checkbox"><span data-i18n="mvw.clock"></span></label>
      <label><input id="mvMeters" type="checkbox"><span data-i18n="mvw.meters"></span></label>
      <label><input id="mvStatus" type="checkbox"><span data-i18n="mvw.status"></span></label></div>
    <p id="mvNote" class="note" role="status"></p>
  </div>
`);

when('start', () => {
  $('btnMv').onclick = toggleWall;
  $('btnMvCfg').onclick = () => openMultiview(0);
  $('dlgMultiview').querySelector('form').addEventListener('change', drawForm);
  for (const tab of $('mvTabs').children) {
    tab.onclick = async () => {
      await saveWall();
      await showWall(Number(tab.dataset.idx));
    };
  }
  listen('multiview', readFirst);
});
when('ready', readFirst);

addTexts({
  'mvw.btn.title': ['Show or hide the monitor wall', 'Hiện hoặc ẩn tường giám sát'],
  'mvw.gone': ['its monitor is missing', 'thiếu màn hình'],
  'mvw.cfg': ['Multiview', 'Multiview'],
  'mvw.mode': ['Show', 'Hiển thị'],
  'mvw.mode.off': ['Off', 'Tắt'],
  'mvw.mode.window': ['In a window', 'Trong cửa sổ'],
  'mvw.mode.full': ['Full screen', 'Toàn màn hình'],
  'mvw.monitor': ['Monitor', 'Màn hình'],
  'mvw.region': ['Only a part of the monitor', 'Chỉ một phần màn hình'],
  'mvw.place': ['Left, top, width, height', 'Trái, trên, rộng, cao'],
  'mvw.rw': ['Width', 'Rộng'],
  'mvw.rh': ['Height', 'Cao'],
  'mvw.fit': ['Shape', 'Tỉ lệ'],
  'mvw.fit.fit': ['Keep 16:9', 'Giữ 16:9'],
  'mvw.fit.stretch': ['Fill the monitor', 'Kéo đầy màn hình'],
  'mvw.layout': ['Layout', 'Bố cục'],
  'mvw.l.pp8': ['Preview, Program, 8 inputs', 'Preview, Program, 8 input'],
  'mvw.l.pp18': ['Preview, Program, 18 inputs', 'Preview, Program, 18 input'],
  'mvw.l.pp32': ['Preview, Program, 32 inputs', 'Preview, Program, 32 input'],
  'mvw.l.pgmbig': ['Large Program, 6 inputs', 'Program lớn, 6 input'],
  'mvw.l.grid9': ['Grid of 9', 'Lưới 9 ô'],
  'mvw.l.grid16': ['Grid of 16', 'Lưới 16 ô'],
  'mvw.l.pp': ['Preview, Program, large clock', 'Preview, Program, đồng hồ lớn'],
  'mvw.l.auto': ['LED wall: by its shape', 'Màn LED: theo hình dạng'],
  'mvw.l.widepgm': ['LED wall: Program in the middle', 'Màn LED: Program ở giữa'],
  'mvw.l.wide': ['LED wall: Preview and Program left', 'Màn LED: Preview và Program bên trái'],
  'mvw.l.strip': ['LED wall: one row', 'Màn LED: một hàng'],
  'mvw.l.tall': ['LED wall: upright', 'Màn LED: dọc'],
  'mvw.l.custom': ['Custom', 'Tự chọn'],
  'mvw.channel': ['Screen', 'Màn chiếu'],
  'mvw.first': ['First input', 'Input đầu tiên'],
  'mvw.labels': ['Names and borders', 'Tên và viền'],
  'mvw.clock': ['Clock and film time', 'Đồng hồ và thời gian phim'],
  'mvw.meters': ['Sound levels', 'Mức âm thanh'],
  'mvw.status': ['REC, STREAM, NDI', 'REC, STREAM, NDI'],
  'mvw.clash': [
    'This monitor shows a screen of the show: the wall stays behind it. Choose another monitor.',
    'Màn hình này đang dùng cho màn chiếu: Multiview nằm phía sau. Hãy chọn màn hình khác.',
  ],
  'mvw.primary': [
    'On this monitor the wall covers the console. Escape makes it a window.',
    'Trên màn hình này Multiview sẽ che bảng điều khiển. Nhấn Escape để về cửa sổ.',
  ],
});
