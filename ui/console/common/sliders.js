// Sliders: the row of a dialog with its number, and those that follow a value while nobody holds them.

import { addTexts, t } from '../../shared/i18n.js';
import { clamp, el, paintRange } from './core.js';

// A slider that the operator holds is not overwritten.
let heldSliders = new Set();
export function showSlider(input, value) {
  if (heldSliders.has(input)) return;
  input.value = value;
  paintRange(input);
}
export function holdable(input, moved, released = moved) {
  input.addEventListener('pointerdown', () => heldSliders.add(input));
  for (const end of ['pointerup', 'pointercancel']) {
    input.addEventListener(end, () => setTimeout(() => heldSliders.delete(input), 300));
  }
  input.addEventListener('input', () => { paintRange(input); moved(Number(input.value)); });
  input.addEventListener('change', () => released(Number(input.value)));
}

// A slider with its number, for one field of `values`. A double click on the text brings the standard value back.
export function sliderRow(values, name, { text, standard, range: [low, high, step], changed }) {
  const places = step >= 1 ? 0 : step >= 0.1 ? 1 : step >= 0.01 ? 2 : 3;
  const range = el('input', { type: 'range', min: low, max: high, step, 'data-field': name, tabindex: -1 });
  const field = el('input', { type: 'number', min: low, max: high, step, 'aria-label': text });
  const show = () => {
    range.value = values[name];
    field.value = Number(values[name]).toFixed(places);
    paintRange(range);
  };
  const set = value => {
    values[name] = value;
    show();
    changed(name);
  };
  range.oninput = () => set(Number(range.value));
  // No finer than it is shown: some of these are whole numbers to the program.
  const typed = () => clamp(Number(Number(field.value).toFixed(places)), low, high);
  field.onchange = () => set(field.value === '' ? standard : typed());
  const label = el('span', { title: t('lay.reset'), ondblclick: () => set(standard) }, text);
  show();
  return el('div', { class: 'slider' }, label, range, field);
}

addTexts({
  'lay.reset': ['Double-click: standard value', 'Nhấp đúp: giá trị chuẩn'],
});
