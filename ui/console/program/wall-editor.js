// The layout of one's own for a monitor wall: boxes that are drawn, moved and sized on a small wall.

import { addTexts, t } from '../../shared/i18n.js';
import { layOut } from '../../multiview/layouts.js';
import { $, clamp, el, fillSelect, setDisabled, when } from '../common/core.js';

let STEP = 1 / 80;
let SMALLEST = 0.05;
let TEMPLATES = ['pp8', 'grid9', 'quad', 'pgmbig'];

let boxes = [];  // {t, x, y, w, h} in parts of the wall
let selected = -1;

let snap = value => Math.round(value / STEP) * STEP;

function template(name) {
  if (name === 'quad') return ['pvw', 'pgm', 'in', 'in'].map((t, i) => ({ t, x: i % 2 / 2, y: i >> 1 ? 0.5 : 0, w: 0.5, h: 0.5 }));
  return layOut({ layout: name }, 1920, 1080).cells.map(
    ({ t, x, y, w, h }) => ({ t, x: x / 1920, y: y / 1080, w: w / 1920, h: h / 1080 }),
  );
}

export function editBoxes(stored) {
  boxes = structuredClone(stored?.length ? stored : template('pp8'));
  selected = -1;
  fillSelect($('mvTemplate'), [['', t('mvw.from')], ...TEMPLATES.map(name => [name, t('mvw.l.' + name)])], '');
  drawBoxes();
}
export function editedBoxes() { return boxes; }

function drawBoxes() {
  let inputs = 0;
  $('mvBoxes').replaceChildren(...boxes.map((box, i) => {
    const name = { pvw: 'PREVIEW', pgm: 'PROGRAM', clock: '🕒' }[box.t] ?? 'IN ' + ++inputs;
    const node = el('div', { class: `${box.t}${i === selected ? ' on' : ''}` }, name, el('i'));
    place(node, box);
    node.onpointerdown = press => drag(press, node, i);
    return node;
  }));
  setDisabled($('mvDelete'), selected < 0);
}

function place(node, box) {
  for (const [side, value] of [['left', box.x], ['top', box.y], ['width', box.w], ['height', box.h]])
    node.style[side] = value * 100 + '%';
}

// By its corner the box gets another size, by the rest another place.
function drag(press, node, i) {
  const area = $('mvBoxes').getBoundingClientRect(), box = boxes[i], from = { ...box }, sizes = press.target !== node;
  if (selected !== i) {
    selected = i;
    for (const [n, other] of [...$('mvBoxes').children].entries()) other.classList.toggle('on', n === i);
    setDisabled($('mvDelete'), false);
  }
  node.setPointerCapture(press.pointerId);
  node.onpointermove = move => {
    const x = (move.clientX - press.clientX) / area.width, y = (move.clientY - press.clientY) / area.height;
    if (sizes) {
      box.w = clamp(snap(from.w + x), SMALLEST, 1 - box.x);
      box.h = clamp(snap(from.h + y), SMALLEST, 1 - box.y);
    } else {
      box.x = clamp(snap(from.x + x), 0, 1 - box.w);
      box.y = clamp(snap(from.y + y), 0, 1 - box.h);
    }
    place(node, box);
  };
  node.onpointerup = node.onpointercancel = () => { node.onpointermove = null; };
}

function addBox(kind) {
  selected = boxes.push({ t: kind, x: 0.35, y: 0.35, w: 0.3, h: 0.3 }) - 1;
  drawBoxes();
}

export let EDITOR = `
  <div id="mvCustom" class="form">
    <div id="mvBoxes"></div>
    <div class="toolbar">
      <button type="button" data-box="pvw">+ Preview</button><button type="button" data-box="pgm">+ Program</button>
      <button type="button" data-box="in">+ Input</button><button type="button" data-box="clock" data-i18n="mvw.addClock"></button>
      <button type="button" id="mvDelete" data-i18n="mvw.delete"></button>
      <select id="mvTemplate" data-i18n-title="mvw.from"></select></div>
  </div>`;

when('start', () => {
  for (const button of $('mvCustom').querySelectorAll('[data-box]')) button.onclick = () => addBox(button.dataset.box);
  $('mvDelete').onclick = () => {
    boxes.splice(selected, 1);
    selected = -1;
    drawBoxes();
  };
  $('mvTemplate').onchange = () => { if ($('mvTemplate').value) editBoxes(template($('mvTemplate').value)); };
});

addTexts({
  'mvw.addClock': ['+ Clock', '+ Đồng hồ'],
  'mvw.delete': ['Delete box', 'Xóa ô'],
  'mvw.from': ['Start from…', 'Bắt đầu từ…'],
  'mvw.l.quad': ['Four boxes', 'Bốn ô'],
});
