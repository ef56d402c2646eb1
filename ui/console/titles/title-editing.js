// The title that is being edited, and the controls for its values: the dialog, its designer and its table share them.

import { t } from '../../shared/i18n.js';
import { $, el, fillSelect } from '../common/core.js';

// While the dialog is open: {id, name, called, title, changed: keys, undo: [titles before], step}. The title is never changed in
// place.
export let editing = null;
let draw = null;

export function beginEditing(id, title, drawTitle) {
  draw = drawTitle;
  return editing = { id, title, changed: new Set(), undo: [], step: '' };
}
export function endEditing() { editing = null; }

// Puts another title in the place of the edited one. Changes with the same `step` are undone together.
export function changeTitle(title, step = '') {
  const keys = new Set([...Object.keys(title), ...Object.keys(editing.title)]);
  for (const key of keys) if (title[key] !== editing.title[key]) editing.changed.add(key);
  // The texts of a row belong together, also those that are the same in both rows.
  if (title.data !== editing.title.data)
    for (const key in { ...editing.title.data?.map, ...title.data?.map }) editing.changed.add(key);
  if (!step || step !== editing.step) editing.undo = [...editing.undo.slice(-99), editing.title];
  editing.step = step;
  editing.title = title;
  draw();
}

export function undoTitle() {
  const before = editing.undo.pop();
  if (!before) return;
  editing.step = '';
  editing.title = before;
  draw();
}

// Plays the entrance once more, or a storyboard.
export function playTitle(storyboard = null) {
  $('ttPrev').contentWindow?.postMessage(storyboard ? { zunoTitle: { __anim: storyboard } } : { zunoBegin: 1 }, '*');
}

// What a control shows for a value, and what it holds now. Colours are shown with six digits.
export function colourValue(value, other = '#000000') {
  const digits = /^#([0-9a-f]{3,8})$/i.exec(value)?.[1];
  if (!digits) return other;
  return '#' + (digits.length < 6 ? [...digits.slice(0, 3)].map(digit => digit + digit).join('') : digits.slice(0, 6));
}

export function control(kind, value, change) {
  let input;
  const read = () => {
    if (kind === 'check') return input.checked;
    return input.type === 'number' ? (input.value.trim() === '' ? undefined : Number(input.value)) : input.value;
  };
  const attributes = { oninput: () => change(read()) };
  if (kind === 'check') input = el('input', { type: 'checkbox', ...attributes });
  else if (kind === 'area') input = el('textarea', { rows: 3, spellcheck: 'false', ...attributes });
  else if (kind === 'colour') input = el('input', { type: 'color', ...attributes });
  else if (typeof kind === 'string') input = el('input', { type: kind, spellcheck: 'false', ...attributes });
  else if ('step' in kind) input = el('input', { type: 'number', ...kind, ...attributes });
  else {
    input = el('select', attributes);
    fillSelect(input, Object.entries(kind).map(([key, label]) => [key, t(label)]));
  }
  input.show = next => {
    if (kind === 'check') input.checked = Boolean(next);
    else input.value = kind === 'colour' ? colourValue(next) : next ?? '';
  };
  input.show(value);
  return input;
}

export function fieldRow(label, input) {
  return el('label', { class: 'field' }, el('span', {}, t(label)), input);
}
