// The designer of free titles: boxes, texts and pictures on a stage over the title's picture, with keyframes and named
// storyboards. It works on the title that the dialog edits.

import { addTexts, I18N, t } from '../../shared/i18n.js';
import { $, clamp, el, fillSelect, setDisabled, setHidden, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { changeTitle, control, editing, fieldRow, playTitle, undoTitle } from './title-editing.js';

let selected = 0;

let isText = item => !['rect', 'image'].includes(item.type);
let itemsNow = () => editing.title.items ?? [];

// What filled the title from a table fills the design, too: the operator may go back to the other template.
export function starterDesign({ title, subtitle, data }) {
  const both = texts => {
    const own = [['text1', texts?.title], ['text2', texts?.subtitle]].filter(([, text]) => text !== undefined);
    return { ...texts, ...Object.fromEntries(own) };
  };
  const line = { type: 'text', x: 6, w: 46, anim: 'left' };
  selected = 1;
  return {
    items: [
      { type: 'rect', x: 6, y: 72, w: 46, h: 16, bg: '#111827', anim: 'left' },
      { ...line, key: 'text1', y: 72, h: 9 },
      { ...line, key: 'text2', y: 81, h: 7, size: 1.6, bold: false, fill: false },
    ],
    text1: title || t('td.name'),
    text2: subtitle || t('td.role'),
    data: data && { ...data, map: both(data.map), said: both(data.said) },
  };
}

// --- Changing items ---

function setItems(items, step, more = {}) { changeTitle({ ...editing.title, ...more, items }, step); }

export function changeItem(changes, step) {
  setItems(itemsNow().map((item, i) => {
    if (i !== selected) return item;
    const changed = { ...item, ...changes };
    for (const key in changes) if (changes[key] === undefined) delete changed[key];
    return changed;
  }), step);
}

// Texts and storyboards without names of their own go by the place in the list: it is written down before it changes.
function named(items) {
  return items.map((item, i) => ({
    ...item, ...isText(item) && { key: ZunoTitle.itemKey(item, i) }, sid: ZunoTitle.itemSid(item, i),
  }));
}

// A new item has a name of its own: by its place it could take over the storyboard steps of one that is gone.
function addItem(item, more) {
  selected = itemsNow().length;
  setItems([...itemsNow(), { ...item, sid: crypto.randomUUID() }], '', more);
}

function addText() {
  const taken = new Set(itemsNow().map(ZunoTitle.itemKey));
  let number = 1;
  while (taken.has('text' + number)) number++;
  addItem({ type: 'text', key: 'text' + number }, { ['text' + number]: 'Text' });
}

async function addImage() {
  const filters = [{ name: t('td.addImage'), extensions: ['png', 'jpg', 'jpeg', 'webp', 'gif', 'svg'] }];
  const [path] = await pickFiles({ filters, multiple: false });
  if (!path) return;
  const src = await call('title_image', { path, keep: true });
  if (editing) addItem({ type: 'image', x: 4, y: 4, w: 12, h: 16, fill: false, anim: 'fade', src });
}

function removeItem() {
  const items = named(itemsNow()), item = items[selected];
  if (!item) return;
  const more = {}, { key } = item;
  if (isText(item)) {
    more[key] = undefined;
    if (editing.title.data?.map?.[key]) {
      const { [key]: gone, ...map } = editing.title.data.map;
      more.data = { ...editing.title.data, map };
    }
  }
  const rest = items.filter((each, i) => i !== selected);
  selected = clamp(selected, 0, Math.max(0, rest.length - 1));
  setItems(rest, '', more);
}

function moveItem(by) {
  const items = named(itemsNow()), to = selected + by;
  if (!items[selected] || to < 0 || to >= items.length) return;
  [items[selected], items[to]] = [items[to], items[selected]];
  selected = to;
  setItems(items);
}

// --- The fields of the selected item ---

let range = (min, max, step) => ({ min, max, step });
let has = name => item => Boolean(item[name]);
let any = () => true, box = item => item.type !== 'image';
// Key, label, kind of control, and for which items.
let ITEM_FIELDS = [
  ['x', 'X %', range(-50, 150, 0.5), any], ['y', 'Y %', range(-50, 150, 0.5), any],
  ['w', 'td.w', range(0.5, 200, 0.5), any], ['h', 'td.h', range(0.5, 200, 0.5), any],
  ['size', 'td.size', range(0.5, 30, 0.1), isText],
  ['align', 'td.align', { left: 'td.left', center: 'td.center', right: 'td.right' }, isText],
  ['font', 'td.font', 'text', isText], ['color', 'tt.f.color', 'colour', isText],
  ['bold', 'td.bold', 'check', isText], ['italic', 'td.italic', 'check', isText],
  ['fill', 'td.filled', 'check', box], ['bg', 'td.fill', 'colour', item => box(item) && item.fill],
  ['grad', 'td.grad', 'check', item => box(item) && item.fill],
  ['bg2', 'td.fill2', 'colour', item => box(item) && item.fill && item.grad],
  ['textGrad', 'td.textGrad', 'check', isText], ['color2', 'td.color2', 'colour', item => isText(item) && item.textGrad],
  ['gradAngle', 'td.gradAngle', range(0, 360, 5), item => (box(item) && item.grad) || (isText(item) && item.textGrad)],
  ['radius', 'td.radius', range(0, 50, 0.1), any], ['opacity', 'td.opacity', range(0, 100, 5), any],
  ['rotate', 'td.rotate', range(-360, 360, 1), any],
  ['shadow', 'td.shadow', 'check', any], ['shadowColor', 'td.shadowColor', 'colour', has('shadow')],
  ['shadowX', 'td.shadowX', range(-5, 5, 0.05), has('shadow')], ['shadowY', 'td.shadowY', range(-5, 5, 0.05), has('shadow')],
  ['shadowBlur', 'td.shadowBlur', range(0, 10, 0.1), has('shadow')],
  ['stroke', 'td.stroke', 'check', any], ['strokeColor', 'td.strokeColor', 'colour', has('stroke')],
  ['strokeW', 'td.strokeW', range(0.02, 3, 0.02), has('stroke')],
  ['depth', 'td.depth', range(0, 3, 0.05), isText], ['depthColor', 'td.depthColor', 'colour', item => isText(item) && item.depth],
  ['rotX', 'td.rotX', range(-80, 80, 1), isText], ['rotY', 'td.rotY', range(-80, 80, 1), isText],
  ['anim', 'td.anim', {
    none: 'td.anim.none', fade: 'td.anim.fade', up: 'td.anim.up', left: 'td.anim.left', grow: 'td.anim.grow',
  }, any],
  ['dur', 'td.dur', range(0, 30, 0.05), item => item.anim !== 'none'],
  ['out', 'td.out', {
    auto: 'td.out.auto', none: 'td.anim.none', fade: 'td.anim.fade', down: 'td.out.down', left: 'td.out.left',
    shrink: 'td.out.shrink',
  }, any],
];

let itemRows = [];
function drawItemFields(title, item) {
  const shown = item ? ITEM_FIELDS.filter(([, , , suits]) => suits(item)) : [];
  const key = [selected, item?.type, ...shown.map(([name]) => name), I18N.lang].join(), root = $('tdFields');
  if (root.drawnFor !== key) {
    root.drawnFor = key;
    itemRows = shown.map(([name, label, kind]) => {
      const input = control(kind, item[name], value => changeItem({ [name]: value }, `${selected}.${name}`));
      return { key: name, input, row: fieldRow(label, input) };
    });
    root.replaceChildren(...itemRows.map(({ row }) => row));
  }
  for (const { key: name, input } of itemRows) if (document.activeElement !== input) input.show(item[name]);
  setHidden($('tdTextRow'), !item || !isText(item));
  if (item && isText(item)) $('tdText').value = title[ZunoTitle.itemKey(item, selected)] ?? item.text ?? '';
}

// --- The stage: each item can be moved, and sized at its corner ---

let half = value => Math.round(value * 2) / 2;

function drawStage(items) {
  const stage = $('tdStage');
  while (stage.children.length > items.length) stage.lastChild.remove();
  while (stage.children.length < items.length) stage.append(el('div', { class: 'td-item' }, el('i', {})));
  items.forEach((item, i) => {
    const node = stage.children[i], { x, y, w, h } = { ...ZunoTitle.ITEM0, ...item };
    Object.assign(node.style, { left: x + '%', top: y + '%', width: w + '%', height: h + '%' });
    node.classList.toggle('on', i === selected);
  });
}

function dragOnStage(event) {
  const node = event.target.closest('.td-item');
  if (!node) return;
  event.preventDefault();
  selected = [...$('tdStage').children].indexOf(node);
  const stage = $('tdStage').getBoundingClientRect(), sizing = event.target.tagName === 'I', step = 'drag' + event.timeStamp;
  const { x, y, w, h } = { ...ZunoTitle.ITEM0, ...itemsNow()[selected] };
  $('tdStage').setPointerCapture(event.pointerId);
  $('tdStage').onpointermove = ({ clientX, clientY }) => {
    const dx = (clientX - event.clientX) / stage.width * 100, dy = (clientY - event.clientY) / stage.height * 100;
    changeItem(sizing ? { w: Math.max(1, half(w + dx)), h: Math.max(1, half(h + dy)) } : { x: half(x + dx), y: half(y + dy) }, step);
  };
  $('tdStage').onpointerup = $('tdStage').onpointercancel = () => { $('tdStage').onpointermove = null; };
  drawDesigner({ ...ZunoTitle.DEFAULTS, ...editing.title });
}

// --- Storyboards: by name, at most one step for each item ---

let BOARD_ANIMS = {
  '': 'td.sbNone', fade: 'td.anim.fade', up: 'td.anim.up', left: 'td.anim.left', grow: 'td.anim.grow',
  'out-fade': 'td.sb.outFade', 'out-down': 'td.out.down', 'out-left': 'td.out.left', 'out-shrink': 'td.out.shrink',
};
let board = '';

// Steps of imported designs name an object as its designer did, with all its signs.
function stepsOf(item) {
  const sid = ZunoTitle.itemSid(item, selected);
  return ({ s }) => ZunoTitle.itemSid({ sid: s }) === sid;
}

function drawBoards(title, item) {
  const boards = title.gtSb ?? {}, names = Object.keys(boards);
  if (!names.includes(board)) board = names[0] ?? '';
  fillSelect($('tdSbName'), names.map(name => [name, name]), board);
  setHidden($('tdSbSteps'), !board || !item);
  setDisabled($('tdSbPlay'), !board);
  if (!board || !item) return;
  const step = boards[board].find(stepsOf(item));
  if (document.activeElement !== $('tdSbAnim')) {
    fillSelect($('tdSbAnim'), Object.entries(BOARD_ANIMS).map(([key, label]) => [key, t(label)]), step?.k ?? '');
  }
  for (const [id, key] of [['tdSbDelay', 'd'], ['tdSbTime', 't']]) {
    setDisabled($(id), !step);
    if (document.activeElement !== $(id)) $(id).value = step?.[key] ?? 0;
  }
}

function addBoard() {
  const name = $('tdSbNew').value.replace(/["'<>&\\]/g, '').trim().slice(0, 40);
  if (!name) return;
  $('tdSbNew').value = '';
  board = name;
  changeTitle({ ...editing.title, gtSb: { ...editing.title.gtSb, [name]: editing.title.gtSb?.[name] ?? [] } });
}

function changeStep() {
  const item = itemsNow()[selected], s = ZunoTitle.itemSid(item, selected), k = $('tdSbAnim').value;
  const seconds = id => Math.max(0, Number($(id).value) || 0), boards = editing.title.gtSb;
  const isOwn = stepsOf(item), others = boards[board].filter(step => !isOwn(step));
  const steps = k ? [...others, { s, k, d: seconds('tdSbDelay'), t: seconds('tdSbTime') }] : others;
  changeTitle({ ...editing.title, gtSb: { ...boards, [board]: steps } }, 'sb' + s);
}

// --- Keyframes of the selected item ---

let PLACE = ['x', 'y', 'w', 'h', 'opacity', 'rotate'];
let placeOf = item => Object.fromEntries(PLACE.map(key => [key, item[key] ?? ZunoTitle.ITEM0[key]]));
let sameTime = (a, b) => Math.abs(a - b) < 0.001;

function setKeyframes(frames, step) { changeItem({ kf: frames.length ? frames.sort((a, b) => a.t - b.t) : undefined }, step); }

function addKeyframe() {
  const item = itemsNow()[selected], at = Math.max(0, Number($('tdKfAt').value) || 0);
  if (!item) return;
  setKeyframes([...(item.kf ?? []).filter(frame => !sameTime(frame.t, at)), { t: at, ...placeOf(item) }]);
  $('tdKfAt').value = +(at + 0.5).toFixed(3);
}

function drawKeyframes(title, item) {
  $('tdKfLoop').checked = Boolean(title.tlLoop);
  const frames = item?.kf ?? [], root = $('tdKfRows'), key = JSON.stringify([selected, frames, I18N.lang]);
  if (root.drawnFor === key) return;
  root.drawnFor = key;
  const others = at => (itemsNow()[selected].kf ?? []).filter((frame, i) => i !== at);
  root.replaceChildren(...frames.map((frame, i) => el('li', {},
    el('input', {
      type: 'number', min: 0, max: 600, step: 0.1, value: frame.t,
      onchange: event => setKeyframes([...others(i), { ...frame, t: Math.max(0, Number(event.target.value) || 0) }]),
    }), el('span', {}, `${frame.x}, ${frame.y} · ${frame.w} × ${frame.h}`),
    el('button', { title: t('td.kfGo'), onclick: () => changeItem(placeOf(itemsNow()[selected].kf[i])) }, '⇢'),
    el('button', { title: t('td.kfSet'), onclick: () =>
      setKeyframes([...others(i), { ...frame, ...placeOf(itemsNow()[selected]) }]) }, '⟳'),
    el('button', { onclick: () => setKeyframes(others(i)) }, '✕'))));
}

// --- All of it ---

export function drawDesigner(title) {
  const items = title.items ?? [];
  selected = clamp(selected, 0, Math.max(0, items.length - 1));
  const item = items[selected] && { ...ZunoTitle.ITEM0, ...items[selected] };
  const name = (each, i) => {
    if (each.type === 'image') return '🖼 ' + t('td.image');
    return each.type === 'rect' ? '▭ ' + t('td.box') : 'T · ' + (title[ZunoTitle.itemKey(each, i)] ?? each.text ?? '');
  };
  fillSelect($('tdList'), items.map((each, i) => [i, `${i + 1}. ${name(each, i)}`]), String(selected));
  drawItemFields(title, item);
  drawStage(items);
  drawBoards(title, item);
  drawKeyframes(title, item);
  setDisabled($('tdUndo'), !editing.undo.length);
}

export let stageContent = `
  <div class="toolbar">
    <button type="button" id="tdAddText" data-i18n="td.addText"></button>
    <button type="button" id="tdAddRect" data-i18n="td.addRect"></button>
    <button type="button" id="tdAddImage" data-i18n="td.addImage"></button>
    <button type="button" id="tdUp" data-i18n-title="td.later">↑</button>
    <button type="button" id="tdDown" data-i18n-title="td.earlier">↓</button>
    <button type="button" id="tdDelete" data-i18n-title="td.delete">✕</button>
    <button type="button" id="tdUndo" data-i18n-title="td.undo">↶</button>
  </div>
  <select id="tdList" size="5" class="td-list"></select>
`;

export let itemContent = `
  <label id="tdTextRow" class="field"><span data-i18n="td.text"></span><textarea id="tdText" rows="2"
      spellcheck="false"></textarea></label>
  <div id="tdFields" class="form pairs"></div>
  <details id="tdKfBox"><summary data-i18n="td.kf"></summary><div class="form">
    <div class="toolbar"><span class="dim" data-i18n="td.kfAt"></span>
      <input id="tdKfAt" type="number" min="0" max="600" step="0.1" value="0">
      <button type="button" id="tdKfAdd" data-i18n="td.kfAdd"></button>
      <label class="check"><input id="tdKfLoop" type="checkbox"><span data-i18n="td.kfLoop"></span></label>
      <button type="button" id="tdKfPlay">▶</button></div>
    <ul id="tdKfRows" class="kf-rows"></ul>
    <p class="note" data-i18n="td.kfNote"></p></div></details>
  <details id="tdSbBox"><summary data-i18n="td.sb"></summary><div class="form">
    <div class="toolbar"><select id="tdSbName"></select><button type="button" id="tdSbPlay">▶</button>
      <button type="button" id="tdSbDelete">✕</button>
      <input id="tdSbNew" type="text" maxlength="40" spellcheck="false" data-i18n-placeholder="td.sbNew">
      <button type="button" id="tdSbAdd" data-i18n="td.sbAdd"></button></div>
    <div id="tdSbSteps" class="toolbar"><span class="dim" data-i18n="td.sbAnim"></span><select id="tdSbAnim"></select>
      <span class="dim" data-i18n="td.sbDelay"></span><input id="tdSbDelay" type="number" min="0" max="30" step="0.1">
      <span class="dim" data-i18n="td.sbTime"></span><input id="tdSbTime" type="number" min="0" max="30"
          step="0.1"></div>
    <p class="note" data-i18n="td.sbNote"></p></div></details>
`;

when('start', () => {
  $('tdAddText').onclick = addText;
  $('tdAddRect').onclick = () => addItem({ type: 'rect', bg: '#111827', x: 8, y: 60, w: 30, h: 12 });
  $('tdAddImage').onclick = () => addImage().catch(() => {});
  $('tdUp').onclick = () => moveItem(1);
  $('tdDown').onclick = () => moveItem(-1);
  $('tdDelete').onclick = removeItem;
  $('tdUndo').onclick = undoTitle;
  $('tdList').onchange = () => {
    selected = Number($('tdList').value);
    drawDesigner({ ...ZunoTitle.DEFAULTS, ...editing.title });
  };
  // As in the other fields. A text that has several lines gets another one.
  $('tdText').onkeydown = event => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing || $('tdText').value.includes('\n')) return;
    event.preventDefault();
    $('dlgTitleOk').click();
  };
  $('tdText').oninput = () => {
    const key = ZunoTitle.itemKey(itemsNow()[selected], selected);
    changeTitle({ ...editing.title, [key]: $('tdText').value }, key);
  };
  $('tdStage').onpointerdown = dragOnStage;

  $('tdKfAdd').onclick = addKeyframe;
  $('tdKfLoop').onchange = () => changeTitle({ ...editing.title, tlLoop: $('tdKfLoop').checked || undefined });
  $('tdKfPlay').onclick = () => playTitle();

  $('tdSbName').onchange = () => {
    board = $('tdSbName').value;
    drawDesigner({ ...ZunoTitle.DEFAULTS, ...editing.title });
  };
  $('tdSbAdd').onclick = addBoard;
  $('tdSbNew').onkeydown = event => {
    if (event.key !== 'Enter') return;
    event.preventDefault();  // it would save the title
    addBoard();
  };
  $('tdSbDelete').onclick = () => {
    const { [board]: gone, ...gtSb } = editing.title.gtSb ?? {};
    changeTitle({ ...editing.title, gtSb: Object.keys(gtSb).length ? gtSb : undefined });
  };
  $('tdSbPlay').onclick = () => playTitle(board);
  for (const id of ['tdSbAnim', 'tdSbDelay', 'tdSbTime']) $(id).oninput = changeStep;
});

addTexts({
  'td.addText': ['+ Text', '+ Chữ'],
  'td.addRect': ['+ Box', '+ Khối'],
  'td.addImage': ['+ Image', '+ Ảnh'],
  'td.image': ['Image', 'Ảnh'],
  'td.box': ['Box', 'Khối'],
  'td.name': ['Name', 'Tên'],
  'td.role': ['Role', 'Chức danh'],
  'td.later': ['Above the others', 'Đưa lên trên'],
  'td.earlier': ['Below the others', 'Đưa xuống dưới'],
  'td.delete': ['Delete', 'Xóa'],
  'td.undo': ['Undo (Ctrl+Z)', 'Hoàn tác (Ctrl+Z)'],
  'td.text': ['Text', 'Chữ'],
  'td.w': ['Width %', 'Rộng %'],
  'td.h': ['Height %', 'Cao %'],
  'td.size': ['Font size', 'Cỡ chữ'],
  'td.align': ['Align', 'Căn'],
  'td.left': ['Left', 'Trái'],
  'td.center': ['Centre', 'Giữa'],
  'td.right': ['Right', 'Phải'],
  'td.bold': ['Bold', 'Đậm'],
  'td.italic': ['Italic', 'Nghiêng'],
  'td.font': ['Font', 'Phông chữ'],
  'td.filled': ['Filled', 'Tô nền'],
  'td.fill': ['Fill colour', 'Màu nền'],
  'td.fill2': ['Second fill colour', 'Màu nền thứ hai'],
  'td.grad': ['Gradient', 'Chuyển sắc'],
  'td.textGrad': ['Text gradient', 'Chữ chuyển sắc'],
  'td.color2': ['Second text colour', 'Màu chữ thứ hai'],
  'td.gradAngle': ['Gradient angle', 'Góc chuyển sắc'],
  'td.radius': ['Corner radius', 'Bo góc'],
  'td.opacity': ['Opacity %', 'Độ đậm %'],
  'td.rotate': ['Rotation °', 'Xoay °'],
  'td.shadow': ['Shadow', 'Bóng'],
  'td.shadowColor': ['Shadow colour', 'Màu bóng'],
  'td.shadowX': ['Shadow right', 'Bóng sang phải'],
  'td.shadowY': ['Shadow down', 'Bóng xuống'],
  'td.shadowBlur': ['Shadow blur', 'Độ nhòe bóng'],
  'td.stroke': ['Outline', 'Viền'],
  'td.strokeColor': ['Outline colour', 'Màu viền'],
  'td.strokeW': ['Outline width', 'Độ dày viền'],
  'td.depth': ['3D depth', 'Độ dày 3D'],
  'td.depthColor': ['Depth colour', 'Màu khối 3D'],
  'td.rotX': ['Tilt up ° ', 'Nghiêng dọc °'],
  'td.rotY': ['Tilt sideways °', 'Nghiêng ngang °'],
  'td.anim': ['Way in', 'Hiệu ứng vào'],
  'td.anim.none': ['None', 'Không'],
  'td.anim.fade': ['Fade', 'Mờ dần'],
  'td.anim.up': ['Slide up', 'Trượt lên'],
  'td.anim.left': ['From the left', 'Từ bên trái'],
  'td.anim.grow': ['Grow', 'Nở ra'],
  'td.dur': ['Seconds', 'Giây'],
  'td.out': ['Way out', 'Hiệu ứng ra'],
  'td.out.auto': ['As the title', 'Theo title'],
  'td.out.down': ['Down', 'Xuống dưới'],
  'td.out.left': ['To the left', 'Sang trái'],
  'td.out.shrink': ['Shrink', 'Thu lại'],
  'td.kf': ['Keyframes', 'Khung hình chính'],
  'td.kfAt': ['At (s)', 'Tại (giây)'],
  'td.kfAdd': ['+ Keyframe', '+ Khung hình'],
  'td.kfLoop': ['Repeat for ever', 'Lặp mãi'],
  'td.kfGo': ['Move the box to this keyframe (to adjust it)', 'Đưa khối về khung hình này (để chỉnh)'],
  'td.kfSet': ['Take the box\'s place now', 'Lấy vị trí hiện tại của khối'],
  'td.kfNote': [
    'Place the item, add a keyframe, place it elsewhere, add the next one.',
    'Đặt khối, thêm khung hình, đặt khối chỗ khác, thêm khung tiếp theo.',
  ],
  'td.sb': ['Storyboards', 'Kịch bản hiệu ứng'],
  'td.sbNew': ['Name', 'Tên'],
  'td.sbAdd': ['+ Storyboard', '+ Kịch bản'],
  'td.sbNone': ['(stays as it is)', '(giữ nguyên)'],
  'td.sbAnim': ['This item', 'Khối này'],
  'td.sb.outFade': ['Fade out', 'Mờ đi'],
  'td.sbDelay': ['Delay (s)', 'Trễ (giây)'],
  'td.sbTime': ['Time (s)', 'Thời gian (giây)'],
  'td.sbNote': [
    'Keys, triggers and remote controls play a storyboard with TitleBeginAnimation and its name.',
    'Phím tắt, trigger và điều khiển từ xa chạy kịch bản bằng TitleBeginAnimation và tên của nó.',
  ],
});
