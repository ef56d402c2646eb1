// The pen: the operator draws, marks or points on the Program picture, and the audience sees it on the output.

import { addTexts } from '../../shared/i18n.js';
import { $, el, setClass, setHidden, when } from '../common/core.js';
import { call } from '../common/commands.js';

let TOOLS = ['pen', 'marker', 'laser'];
let COLOURS = ['#ef4444', '#facc15', '#22c55e', '#3b82f6', '#ffffff', '#111827'];
let WIDTHS = { S: 2, M: 4, L: 8 };
let pen = { on: false, tool: 'pen', color: '#ef4444', width: 4, autoClear: true };

// A choice counts at once: the next one, made before the answer is there, builds on it.
let lastChoice = 0;
async function setPen(changes) {
  const choice = ++lastChoice, state = { ...pen, ...changes };
  takePen(state);
  const answer = await call('ink_set', { state });
  if (choice === lastChoice) takePen(answer);
}

function takePen(state) {
  pen = state;
  setClass($('btnPen'), 'on', pen.on);
  setClass(document.body, 'pen-on', pen.on);
  setHidden($('penBar'), !pen.on);
  for (const button of $('penBar').querySelectorAll('[data-set]')) {
    const wanted = JSON.parse(button.dataset.set);
    setClass(button, 'on', Object.keys(wanted).every(key => pen[key] === wanted[key]));
  }
  $('penAuto').checked = pen.autoClear;
}

// A colour chosen for the laser would show nothing: it means the pen.
function chooseColour(color) { return setPen({ color, ...pen.tool === 'laser' && { tool: 'pen' } }); }

// --- The pointer over the Program tile, in fractions of the picture that stands in it ---

function pictureArea() {
  const room = $('pgmScreen').getBoundingClientRect(), frame = $('pgmFrame');
  const ratio = !frame.hidden && frame.width ? frame.width / frame.height : 16 / 9;
  const width = Math.min(room.width, room.height * ratio), height = width / ratio;
  return { left: room.left + (room.width - width) / 2, top: room.top + (room.height - height) / 2, width, height };
}

let waiting = null;  // the newest move, sent once a frame
function sendPointer(kind, x, y) { invoke('ink_ptr', { kind, x, y }).catch(() => {}); }
function sendWaiting() {
  if (waiting) sendPointer(...waiting);
  waiting = null;
}

function pointer(kind, { clientX, clientY }) {
  if (!pen.on) return;
  const area = pictureArea(), place = [(clientX - area.left) / area.width, (clientY - area.top) / area.height];
  if (kind === 'move' || kind === 'hover') {
    if (!waiting) requestAnimationFrame(sendWaiting);
    waiting = [kind, ...place];
    return;
  }
  sendWaiting();
  sendPointer(kind, ...place);
}

document.querySelector('#pgmBus > footer').insertAdjacentHTML('beforeend', `
  <button id="btnPen" class="mini" data-i18n-title="pen.btn.title">PEN</button>`);
$('pgmBus').insertAdjacentHTML('beforeend', '<div id="penBar" class="pen-bar" hidden></div>');

when('start', () => {
  const set = (changes, text, attributes = {}) =>
    el('button', { class: 'mini', 'data-set': JSON.stringify(changes), onclick: () => setPen(changes), ...attributes }, text);
  $('penBar').append(
    ...TOOLS.map(tool => set({ tool }, '', { 'data-i18n': 'pen.' + tool })),
    ...COLOURS.map(color => set({ color }, '', { class: 'mini pen-colour', style: `--c:${color}`, onclick: () => chooseColour(color) })),
    ...Object.entries(WIDTHS).map(([name, width]) => set({ width }, name)),
    el('button', { class: 'mini', 'data-i18n-title': 'pen.undo', onclick: () => call('ink_cmd', { cmd: 'undo' }) }, '↶'),
    el('button', { class: 'mini', 'data-i18n': 'pen.clear', onclick: () => call('ink_cmd', { cmd: 'clear' }) }),
    el('label', { class: 'check', 'data-i18n-title': 'pen.auto.title' },
      el('input', { id: 'penAuto', type: 'checkbox', onchange: event => setPen({ autoClear: event.target.checked }) }),
      el('span', { 'data-i18n': 'pen.auto' })),
    el('button', { class: 'mini', 'data-i18n': 'pen.off', onclick: () => setPen({ on: false }) }),
  );
  $('btnPen').onclick = () => setPen({ on: !pen.on });
  listen('ink-state', takePen);
  invoke('ink_get').then(takePen, () => {});

  const screen = $('pgmScreen');
  screen.addEventListener('pointerdown', event => {
    if (!pen.on || event.button !== 0) return;
    event.preventDefault();
    screen.setPointerCapture(event.pointerId);
    pointer('down', event);
  });
  screen.addEventListener('pointermove', event => pointer(event.buttons & 1 ? 'move' : 'hover', event));
  screen.addEventListener('pointerup', event => pointer('up', event));
  screen.addEventListener('pointerleave', () => {
    if (!pen.on || pen.tool !== 'laser') return;
    waiting = null;
    sendPointer('leave', 0, 0);
  });
});

addTexts({
  'pen.btn.title': ['Draw or point on Program', 'Vẽ hoặc chỉ trên Program'],
  'pen.pen': ['Pen', 'Bút'],
  'pen.marker': ['Highlighter', 'Bút dạ quang'],
  'pen.laser': ['Laser', 'Laser'],
  'pen.undo': ['Undo', 'Hoàn tác'],
  'pen.clear': ['Clear', 'Xóa hết'],
  'pen.auto': ['auto clear', 'tự xóa'],
  'pen.auto.title': [
    'Clears the drawing when Program changes slide, page or input', 'Xóa nét vẽ khi Program đổi slide, trang hoặc input',
  ],
  'pen.off': ['Done', 'Xong'],
});
