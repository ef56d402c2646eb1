// What an input does by itself: its functions when it comes on air, leaves, is loaded, ends or is laid over Program.
// A part of the input's editor (input-editor.js).

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, clampInt, el, fillSelect, redraw, when } from '../common/core.js';
import { functionCells } from '../program/functions.js';

let EVENTS = ['in', 'out', 'pvw', 'end', 'ovlIn', 'ovlOut'];
let rows = [];

// Shows the triggers of the input editor's working copy, which are changed in place.
export function showTriggers(triggers) {
  rows = triggers;
  drawTriggers();
}

function drawTriggers() {
  redraw($('trigRows'), rows.map(row => {
    const event = el('select', { 'aria-label': t('trig.when'), onchange: () => { row.event = event.value; } });
    fillSelect(event, EVENTS.map(name => [name, t('trig.' + name)]), row.event);
    const delay = el('input', {
      type: 'number', min: 0, max: 600000, step: 100, value: row.delayMs ?? 0, title: t('trig.delay'),
      oninput: () => { row.delayMs = clampInt(delay.value, 0, 600000, 0); },
    });
    const remove = el('button', {
      class: 'square', title: t('trig.remove'),
      onclick: () => {
        rows.splice(rows.indexOf(row), 1);
        drawTriggers();
      },
    }, icon('close'));
    return el('tr', {}, el('td', {}, event), ...functionCells(row, drawTriggers), el('td', { class: 'delay' }, delay),
              el('td', { class: 'narrow' }, remove));
  }));
}

when('start', () => {
  $('btnAddTrigger').onclick = () => {
    rows.push({ event: 'in', function: 'OverlayInput1In', input: '', value: '', delayMs: 0 });
    drawTriggers();
  };
});

addTexts({
  'trig.title': ['By itself (triggers)', 'Tự động (trigger)'],
  'trig.add': ['+ Trigger', '+ Trigger'],
  'trig.remove': ['Remove this trigger', 'Bỏ trigger này'],
  'trig.when': ['When', 'Khi'],
  'trig.delay': ['ms later', 'Trễ (ms)'],
  'trig.note': [
    'A function that runs when something happens to this input, at once or some milliseconds later.',
    'Chức năng chạy khi có sự kiện với input này, ngay lập tức hoặc trễ vài mili giây.',
  ],
  'trig.in': ['On Program', 'Lên Program'],
  'trig.out': ['Leaves Program', 'Rời Program'],
  'trig.pvw': ['Goes to Preview', 'Vào Preview'],
  'trig.end': ['Video finished', 'Video phát hết'],
  'trig.ovlIn': ['Overlay on', 'Bật overlay'],
  'trig.ovlOut': ['Overlay off', 'Tắt overlay'],
});
