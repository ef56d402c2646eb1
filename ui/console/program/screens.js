// The output channels: the strip with their pictures, which monitor each uses and what it shows, and the
// FULLSCREEN switch that takes them all off their monitors.

import { addTexts, t } from '../../shared/i18n.js';
import { positionText } from '../../shared/position.js';
import { icon } from '../../icons/icons.js';
import {
  $, chName, clamp, clockText, el, fillSelect, findCue, LS, S, setClass, setDisabled, setHidden, setText, setTitle,
  showActions, when,
} from '../common/core.js';
import { confirmBox, confirmNext, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { onOutputs, selectChannel } from '../common/state.js';
import { reportTiles } from '../common/tile-places.js';
import { timeLeft, videoPosition, whileMoving } from './video-times.js';

export function monitorName(device) { return device.replace(/^\\\\\.\\/, ''); }

export function monitorLabel(monitor) {
  return (
    monitorName(monitor.device) + ' — ' + monitor.w + '×' + monitor.h + (monitor.primary ? t('settings.primary') : '')
  );
}

// --- Output chip ---

function drawChip() {
  const chip = $('chipOutput'), output = S.output, lost = S.outputs.filter(entry => entry.lost);
  let text = '', kind = 'ok';
  if (lost.length) {
    text = t('chip.lost', { names: lost.map(entry => chName(entry.ch)).join(', ') });
    kind = 'bad';
  } else if (output) {
    const size = output.rect[2] + '×' + output.rect[3];
    const window = output.mode === 'window';
    const label = !window ? monitorName(output.device) + ' ' + size
      : output.inTile ? t('chip.inPane') : t('chip.testWindow', { size });
    const shown = output.released ? t('chip.released') : label;
    text = S.outputs.length > 1 ? chName(S.active) + ': ' + shown : t('chip.output', { label: shown });
    if (window || output.released) kind = 'warn';
  }
  setText(chip, text);
  setTitle(chip, text);
  if (chip.className !== 'chip ' + kind) chip.className = 'chip ' + kind;
}

// --- Channel strip ---

let stripPicture = {};  // channel -> object address of its last picture

function renderMultiview() {
  const strip = $('multiview'), many = S.outputs.length > 1, collapsed = LS.get('mvCollapsed') === '1';
  setHidden(strip, !many);
  setClass(strip, 'collapsed', collapsed);
  const toggle = $('mvToggle'), text = t(collapsed ? 'mv.expand' : 'mv.collapse');
  if (toggle.textContent !== text) toggle.replaceChildren(icon(collapsed ? 'down' : 'up'), text);
  setTitle($('mvToggle'), t(collapsed ? 'mv.expand.title' : 'mv.collapse.title'));
  if (!many) return;
  const tiles = $('mvTiles');
  while (tiles.children.length > S.outputs.length) tiles.lastChild.remove();
  while (tiles.children.length < S.outputs.length) tiles.append(stripTile(tiles.children.length));
  S.outputs.forEach((output, ch) => {
    const tile = tiles.children[ch], program = S.chans[ch]?.program;
    setClass(tile, 'active', ch === S.active);
    setClass(tile, 'live', program);
    setTitle(tile, t('mv.tile.title', { n: ch + 1 }));
    setText(tile.querySelector('header b'), ch < 9 ? String(ch + 1) : '');
    setText(tile.querySelector('header span'), chName(ch));
    setTitle(tile.querySelector('header button'), t('settings.removeOutput'));
    setHidden(tile.querySelector('.lost'), !output.lost);
    setText(tile.querySelector('.lost'), t('mv.lost'));
    const curtain = output.curtain, badge = tile.querySelector('.badges b');
    const text =
      curtain !== 'None' ? curtain.toUpperCase() : output.mode === 'window' && output.hidden ? t('mv.hidden') : '';
    setHidden(badge, !text);
    setText(badge, text);
    badge.className = curtain !== 'None' ? curtain.toLowerCase() : '';
    setText(
      tile.querySelector('footer span'),
      program ? program.cue.displayName + ' · ' + positionText(program) : t('mv.empty'),
    );
  });
  drawStripTimes();
}

function stripTile(ch) {
  return el(
    'div',
    {
      class: 'strip-tile',
      tabindex: 0,
      role: 'button',
      onclick: () => selectChannel(ch),
      onkeydown: event => {
        if (event.key === 'Enter' || event.key === ' ') selectChannel(ch);
      },
    },
    el(
      'header',
      {},
      el('b'),
      el('span'),
      el(
        'button',
        {
          tabindex: -1,
          onclick: event => {
            event.stopPropagation();
            removeOutput(ch);
          },
        },
        icon('close'),
      ),
    ),
    el(
      'div',
      { class: 'screen mvscr' },
      el('img', { class: 'frame', alt: '', hidden: true }),
      el('div', { class: 'badges' }, el('b')),
      el('div', { class: 'lost' }),
    ),
    el('footer', {}, el('span'), el('b', { class: 'left' })),
  );
}

// Remaining time of every playing channel; true while one runs.
function drawStripTimes() {
  if (S.outputs.length < 2) return false;
  let moving = false;
  S.outputs.forEach((output, ch) => {
    const node = $('mvTiles').children[ch]?.querySelector('.left');
    if (!node) return;
    const program = S.chans[ch]?.program;
    const at = program?.render?.type === 'video' ? videoPosition(output.label) : null;
    setText(node, at?.playing ? '-' + clockText(timeLeft(program.cue, at)) : '');
    moving ||= Boolean(at?.playing);
  });
  return moving;
}

whileMoving(drawStripTimes);

let stripNext = 0;
async function stripLoop() {
  for (;;) {
    await new Promise(done => setTimeout(done, document.hidden || S.outputs.length < 2 ? 1500 : 250));
    if (S.outputs.length < 2 || LS.get('mvCollapsed') === '1') continue;
    const ch = stripNext++ % S.outputs.length, output = S.outputs[ch], render = S.chans[ch]?.program?.render;
    let address = null;
    try {
      if (output.hidden || output.lost || output.released) {
        if (render?.type === 'image') address = fileAddress(render.path);
      } else {
        const bytes = await invoke('program_frame', { ch, w: 320, h: 180 });
        if (bytes?.byteLength) address = URL.createObjectURL(new Blob([bytes], { type: 'image/jpeg' }));
      }
    } catch { continue; }
    const picture = $('mvTiles').children[ch]?.querySelector('img');
    if (stripPicture[ch]) URL.revokeObjectURL(stripPicture[ch]);
    stripPicture[ch] = address?.startsWith('blob:') ? address : null;
    if (!picture) continue;
    if (address) picture.src = address;
    setHidden(picture, !address);
  }
}
when('ready', stripLoop);

// --- Adding and removing screens ---

export async function addOutput() {
  const outputs = await call('add_output');
  onOutputs(outputs);
  toast(t('out.added', { screen: chName(outputs.length - 1) }), true);
}

showActions.addOutput = addOutput;

let leaving = Promise.resolve();  // until the screen that was removed last is gone

// True when the screen is gone.
export async function removeOutput(ch) {
  const count = S.outputs.length;
  if (count < 2) return false;
  const { label } = S.outputs[ch], screen = chName(ch), program = S.chans[ch]?.program;
  const text = (program ? t('out.remove.live', { name: program.cue.displayName, screen }) + ' ' : '') +
    t('out.remove.ask', { screen }) + (ch < count - 1 ? ' ' + t('out.remove.renumber') : '');
  if (!await confirmBox(t('out.remove.title'), text, t('out.remove.ok'))) return false;
  const removal = leaving.then(() => removeByLabel(label));
  leaving = removal.catch(() => {});
  return removal;
}

// Its number may have changed since the question: another screen has gone meanwhile.
async function removeByLabel(label) {
  const ch = S.outputs.findIndex(output => output.label === label), last = S.outputs.length - 1, selected = S.active;
  if (ch < 0) return true;
  if (last < 1) return false;
  const removal = call('remove_output', { ch });
  // What is sent from now on is done after it, and goes by the new numbers. The program moves its selection itself.
  S.active = ch < selected ? selected - 1 : Math.min(selected, last - 1);
  onOutputs(await removal.catch(problem => {
    S.active = selected;
    throw problem;
  }));
  return true;
}

// --- FULLSCREEN ---

export function anyReleased() { return S.outputs.some(output => output.released); }
// Its monitor shows the console, too: Program waits in its tile until the operator agrees.
function waitsInTile(output) { return output.sameScreen && output.inTile; }

function shownSource() { return S.output?.settings.multiview ? 'multiview' : S.engine?.source ?? 'program'; }

function drawFullscreen() {
  const released = anyReleased();
  setClass($('btnRelease'), 'off', released);
  setClass($('btnRelease'), 'on', !released && S.outputs.some(output => output.mode !== 'window' && !output.lost));
  setClass(document.body, 'released', released);
  const source = shownSource();
  const shown =
    source === 'preview' || source === 'multiview'
      ? source.toUpperCase()
      : source === 'input'
        ? t('fs.src.named', { name: S.engine.aux?.cue.displayName ?? '—' })
        : '';
  setText($('fsSrc'), shown && (S.outputs.length > 1 ? chName(S.active) + ' · ' : '') + shown);
  setClass($('fsSrc'), 'alt', shown);
  setText($('pgmScreenSrc'), shown && t('fs.screenShows', { src: shown }));
  setTitle($('pgmScreenSrc'), $('pgmScreenSrc').textContent);
  if (!$('fsMenu').hidden) drawFullscreenMenu();
}

export async function toggleFullscreen() {
  const on = !anyReleased() && !S.outputs.some(waitsInTile);
  if (!on && S.outputs.some(output => output.sameScreen) &&
      !await confirmBox(t('release.sameTitle'), t('release.sameText'), t('release.sameOk'))) return;
  await call('set_outputs_released', { on });
  toast(t(on ? 'release.hiddenToast' : 'release.shownToast'), true);
}

function drawFullscreenMenu(opens = false) {
  const output = S.output;
  if (!output) return;
  setText($('fsTitle'), t('fs.menu.head') + (S.outputs.length > 1 ? ' — ' + chName(S.active) : ''));
  if (document.activeElement !== $('fsMonitor')) {
    fillSelect(
      $('fsMonitor'),
      [['', t('fs.testWindow')], ...output.monitors.map(m => [m.device, monitorLabel(m)])],
      output.settings.monitor,
      device => monitorName(device) + ' — ' + t('out.lost'),
    );
  }
  const source = shownSource();
  for (const radio of $('fsSource').querySelectorAll('input')) radio.checked = radio.value === source;
  if (document.activeElement !== $('fsInput')) {
    const chosen = opens ? null : findCue($('fsInput').value)?.id;  // for the click on "Input" that follows
    const wanted = S.engine?.aux?.cue.id ?? chosen ?? S.engine?.preview?.cue.id ?? S.engine?.program?.cue.id;
    fillSelect($('fsInput'), S.show.cues.map((cue, i) => [cue.id, i + 1 + ' · ' + cue.displayName]), wanted);
  }
  setDisabled($('fsPrev'), source !== 'input');
  setDisabled($('fsNext'), source !== 'input');
}

export function toggleFullscreenMenu(open = $('fsMenu').hidden) {
  const menu = $('fsMenu');
  if (open === !menu.hidden) return;
  menu.hidden = !open;
  if (open) {
    drawFullscreenMenu(true);
    const box = $('btnFsMenu').getBoundingClientRect();
    menu.style.top = box.bottom + 6 + 'px';
    menu.style.left = clamp(box.right - menu.offsetWidth, 8, innerWidth - menu.offsetWidth - 8) + 'px';
    $('fsMonitor').focus();
  }
  reportTiles();
}

async function setScreenSource(source) {
  const cueId = source === 'input' ? $('fsInput').value || null : null;
  if (source === 'input' && !cueId) {
    toast(t('fs.pickInput'), true);
    return drawFullscreenMenu();
  }
  const ch = S.active, { settings } = S.outputs[ch];
  if (settings.multiview) onOutputs(await call('set_output', { ch, settings: { ...settings, multiview: false } }));
  await call('set_screen_source', { ch, source, cueId, index: null }).finally(drawFullscreenMenu);
}

// Whether the monitor shows what the console's does: it is the same one, or mirrors it.
export function showsConsole(device) {
  const { monitors, consoleMonitor } = S.output, find = name => monitors.find(monitor => monitor.device === name);
  const one = find(device), other = find(consoleMonitor);
  return Boolean(one && other && one.x < other.x + other.w && other.x < one.x + one.w && one.y < other.y + other.h &&
    other.y < one.y + one.h);
}

// The question to ask before a screen goes to this monitor; empty when there is none.
function monitorQuestion(ch, device) {
  const { monitors } = S.outputs[ch];
  if (!monitors.some(monitor => monitor.device === device)) return '';
  if (monitors.length > 1 && showsConsole(device)) return t('settings.monitorConfirm.primary');
  const other = S.outputs.find(output => output.ch !== ch && output.settings.monitor === device);
  return other ? t('settings.monitorConfirm.inUse', { name: chName(other.ch) }) : '';
}

// Whoever pressed FULLSCREEN before any screen had a monitor has switched it off, and expects the picture on the first one.
async function showFirst(before) {
  if (anyReleased() && !before.settings.monitor && !S.outputs.some(({ ch, settings }) => ch !== before.ch && settings.monitor))
    await call('set_outputs_released', { on: false });
}

async function chooseMonitor(device) {
  const ch = S.active, before = S.outputs[ch], question = monitorQuestion(ch, device);
  $('fsMonitor').blur();
  if (question && !await confirmBox(t('settings.monitorConfirm.title'), question)) return drawFullscreenMenu();
  const outputs = await call('set_output', { ch, settings: { ...S.outputs[ch].settings, monitor: device } }).finally(
    drawFullscreenMenu,
  );
  onOutputs(outputs);
  if (device) await showFirst(before);
}

// --- Newly connected monitors ---

export let knownMons = null;
export function setKnownMons(devices) { knownMons = devices; }
let askingMonitor = false;
let withdrawOffer = () => {};  // when the monitors have changed since the question
// Where the console stood when no screen covered it. It stays the operator's own while a laptop is closed for a moment.
let ownMonitor = '';

export async function checkNewMonitor() {
  const monitors = S.outputs[0]?.monitors ?? [];
  if (!S.outputs.some(output => output.sameScreen)) ownMonitor = S.output?.consoleMonitor || ownMonitor;
  if (askingMonitor) withdrawOffer();
  if (askingMonitor || !monitors.length) return;
  const devices = monitors.map(monitor => monitor.device);
  // At the start only a screen that has lost its own gets an offer: the hall may have another projector today. A single
  // monitor is the operator's.
  const known = knownMons ?? (S.outputs.some(output => output.lost) && ownMonitor && devices.length > 1 ? [] : devices);
  // One after the other, and noted before the question, so that each is offered once.
  const found = monitors.find(monitor => !known.includes(monitor.device));
  knownMons = devices.filter(device => known.includes(device) || device === found?.device);
  if (!found) return;
  askingMonitor = true;
  try {
    await offerMonitor(found);
  } finally {
    askingMonitor = false;
  }
  return checkNewMonitor();
}

async function offerMonitor({ device, w, h }) {
  if (S.outputs.some(output => output.settings.monitor === device)) return;
  if (device === ownMonitor && S.outputs[0].monitors.length > 1) return;
  const name = monitorName(device) + (w ? ' (' + w + '×' + h + ')' : '');
  const move = ({ ch, settings }) => call('set_output', { ch, settings: { ...settings, monitor: device }, offered: true });
  const covering = S.outputs.find(output => output.sameScreen && output.mode !== 'window');
  if (covering && !showsConsole(device)) {
    const screen = chName(covering.ch);
    await move(covering);
    return toast(t('mon.moved', { screen, mon: name }), true);
  }
  const lost = S.outputs.find(output => output.lost);
  const waiting = lost ??
    S.outputs.find(output => waitsInTile(output) || (!output.settings.monitor && !output.settings.windowW));
  if (!waiting) return;
  const text = t(lost ? 'mon.insteadText' : 'mon.newText', { mon: name, screen: chName(waiting.ch), old: monitorName(waiting.device) });
  // Until the answer somebody may put the old cable back, or pull out the new one: a late "yes" would take Program off the screen.
  const withdrawal = new AbortController();
  const findScreen = () => S.outputs.find(({ label, lost: isLost, settings, monitors }) => label === waiting.label &&
    isLost === waiting.lost && settings.monitor === waiting.settings.monitor && monitors.some(monitor => monitor.device === device));
  withdrawOffer = () => { if (!findScreen()) withdrawal.abort(); };
  const agreed = await confirmNext(t('mon.newTitle'), text, t('mon.use'), withdrawal.signal), screen = findScreen();
  if (!agreed || !screen) return;
  await move(screen);
  await showFirst(screen);
}

when('outputs', drawChip);
when('outputs', checkNewMonitor);
when('engine', drawFullscreen);
when('engine', renderMultiview);

when('start', () => {
  $('mvToggle').onclick = () => {
    LS.set('mvCollapsed', LS.get('mvCollapsed') === '1' ? '0' : '1');
    renderMultiview();
  };
  $('btnRelease').onclick = toggleFullscreen;
  $('btnFsMenu').onclick = () => toggleFullscreenMenu();
  $('fsMonitor').onchange = event => chooseMonitor(event.target.value);
  $('fsSource').onchange = event => setScreenSource(event.target.value);
  $('fsInput').onchange = () => { if (S.engine?.source === 'input') setScreenSource('input'); };
  $('fsPrev').onclick = () => call('aux_step', { ch: S.active, forward: false });
  $('fsNext').onclick = () => call('aux_step', { ch: S.active, forward: true });
  document.addEventListener('pointerdown', event => {
    if (!event.target.closest?.('#fsMenu, #btnFsMenu, dialog')) toggleFullscreenMenu(false);
  });
});

addTexts({
  'top.addOutput': ['+ Screen', '+ Màn'],
  'top.addOutput.title': ['Add a screen with its own Preview and Program', 'Thêm một màn có Preview và Program riêng'],
  'chip.output': ['Output: {label}', 'Xuất ra: {label}'],
  'chip.testWindow': ['Test window {size}', 'Cửa sổ thử {size}'],
  'chip.inPane': ['Test window (in the Program tile)', 'Cửa sổ thử (trong khung Program)'],
  'chip.released': ['off the screen', 'không lên màn'],
  'chip.lost': ['SCREEN LOST: {names}', 'MẤT MÀN: {names}'],
  'release.label': ['FULLSCREEN', 'FULLSCREEN'],
  'release.title': [
    'Show the outputs on their screens, or take them off (Ctrl+Shift+F; Escape three times takes them off)',
    'Hiện đầu ra trên các màn hoặc gỡ xuống (Ctrl+Shift+F; nhấn Escape ba lần để gỡ)',
  ],
  'release.hiddenToast': [
    'Fullscreen OFF - outputs are off the screens, Program keeps running.',
    'Đã TẮT Fullscreen - đầu ra rời khỏi màn, Program vẫn chạy.',
  ],
  'release.shownToast': [
    'Fullscreen ON - output is back on the screens.',
    'Đã BẬT Fullscreen - đầu ra trở lại trên màn.',
  ],
  'release.sameTitle': ['Output covers the control screen', 'Đầu ra che màn điều khiển'],
  'release.sameText': [
    'An output uses the same monitor as this console and will cover it. Press Escape three times to take it off again.',
    'Có đầu ra dùng chung màn hình với bảng điều khiển này và sẽ che nó. Nhấn Escape ba lần để gỡ xuống.',
  ],
  'release.sameOk': ['Turn FULLSCREEN on', 'Bật FULLSCREEN'],
  'fs.menu.title': ['Monitor and picture of this screen', 'Màn hình và hình ảnh của màn này'],
  'fs.menu.head': ['Fullscreen', 'Fullscreen'],
  'fs.monitor': ['Monitor', 'Màn hình'],
  'fs.testWindow': ['Test window (single monitor)', 'Cửa sổ thử (một màn hình)'],
  'fs.source': ['It shows', 'Đang hiện'],
  'fs.src.program': ['Program', 'Program'],
  'fs.src.preview': ['Preview', 'Preview'],
  'fs.src.input': ['Input', 'Input'],
  'fs.src.named': ['INPUT: {name}', 'INPUT: {name}'],
  'fs.input': ['Input', 'Input'],
  'fs.prev': ['Previous page', 'Trang trước'],
  'fs.next': ['Next page', 'Trang sau'],
  'fs.note': [
    'Preview or one input on this screen does not change what Program plays.',
    'Cho màn này hiện Preview hay một input không làm thay đổi Program.',
  ],
  'fs.pickInput': ['Choose an input first', 'Hãy chọn input trước'],
  'fs.screenShows': ['SCREEN SHOWS: {src}', 'MÀN ĐANG HIỆN: {src}'],
  'mon.moved': [
    '{screen} moved to the new screen {mon} - the control screen is free',
    '{screen} đã chuyển sang màn hình mới {mon} - màn điều khiển đã trống',
  ],
  'mon.newTitle': ['New screen connected', 'Đã cắm màn hình mới'],
  'mon.newText': [
    'Screen {mon} was just connected. Use it for {screen} (full-screen output)?',
    'Màn hình {mon} vừa được cắm. Dùng cho {screen} (xuất toàn màn hình)?',
  ],
  'mon.insteadText': [
    'The monitor of {screen}, {old}, is not connected, but {mon} is. Use it for {screen} (full-screen output)?',
    'Màn hình {old} của {screen} không được cắm, nhưng có {mon}. Dùng cho {screen} (xuất toàn màn hình)?',
  ],
  'mon.use': ['Use this screen', 'Dùng màn này'],
  'mv.add': ['+ Screen', '+ Màn'],
  'mv.add.title': ['Add a screen', 'Thêm một màn'],
  'mv.collapse': ['Hide', 'Ẩn'],
  'mv.collapse.title': ['Show only the names', 'Chỉ hiện tên'],
  'mv.expand': ['Screens', 'Các màn'],
  'mv.expand.title': ['Show the pictures', 'Hiện hình các màn'],
  'mv.tile.title': ['Click to control (Ctrl+{n})', 'Nhấp để điều khiển (Ctrl+{n})'],
  'mv.empty': ['— empty —', '— trống —'],
  'mv.lost': ['SCREEN LOST', 'MẤT MÀN'],
  'mv.hidden': ['HIDDEN', 'ĐANG ẨN'],
  'settings.primary': [' (primary)', ' (chính)'],
  'settings.monitorConfirm.inUse': [
    'This monitor is already used by {name}. The two channels will overlap. Continue?',
    'Màn hình này đang được {name} dùng. Hai kênh sẽ chồng lên nhau. Tiếp tục?',
  ],
  'out.added': [
    'Added {screen} — click its tile to control it, choose the monitor in Settings',
    'Đã thêm {screen} — nhấp ô của nó để điều khiển, chọn màn hình trong Cài đặt',
  ],
  'settings.removeOutput': ['Remove this screen', 'Xóa màn này'],
  'out.remove.title': ['Remove screen', 'Xóa màn'],
  'out.remove.live': ['"{name}" is on air on {screen}.', '"{name}" đang phát trên {screen}.'],
  'out.remove.ask': ['Remove {screen}?', 'Xóa {screen}?'],
  'out.remove.renumber': [
    'Later screens will be renumbered (content on air stays unchanged).',
    'Các màn phía sau sẽ được đánh số lại (nội dung đang phát không đổi).',
  ],
  'out.remove.ok': ['Remove', 'Xóa'],
});
