// Settings, Hotkeys: the keys of the show. Shortcuts say which functions a key runs, activators while what a key of a
// panel or MIDI controller is lit. Edited in copies, sent on Apply.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, clamp, el, fillSelect, redraw, S, setHidden, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { keyText, useOfKey } from '../common/key-names.js';
import { audioChoices, cueChoices, functionCells, inputChoice } from '../program/functions.js';
import { learnKey } from '../program/keys.js';
import { openScripts } from '../program/scripts.js';
import { drafts } from './settings-keys.js';
import { addToSettingsTab } from './settings.js';

let activators = [];
let learning = null;  // the shortcut or activator whose key is being learned
let taken = '';       // what the key that was pressed for it does already

function deviceKeyText(key) {
  const [kind, ...rest] = key.split(':');
  if (kind === 'midi') return `MIDI ${rest[0] === 'cc' ? 'CC' : 'Note'} ${rest[2]} · ch ${Number(rest[1]) + 1}`;
  const devices = { sd: 'Stream Deck', xk: 'X-keys', pad: 'Gamepad' };
  return devices[kind] && rest.length ? `${devices[kind]} ${rest[0]}` : keyText(key);
}

// The next key of the keyboard, a panel, a MIDI device or a gamepad. A keyboard has no lights.
function learn(entry, said = '') {
  learnKey(learned, { devicesOnly: activators.includes(entry) });
  learning = entry;
  taken = said;
  drawKeys();
}
function learned(key) {
  const entry = learning, use = key && useOfKey(key, { hotkeys: drafts.hotkeys });
  learning = null;
  if (use) return learn(entry, t('key.taken', { key: keyText(key), use }));
  if (key) entry.key = key;
  drawKeys();
}

// The key of one of these entries, what belongs to it, and its end.
function keyRow(entries, entry, { unset, press, remove }, cells) {
  const text = learning === entry ? taken || press : entry.key ? deviceKeyText(entry.key) : unset;
  const key = el('button', { class: learning === entry && 'learning', onclick: () => learn(entry) }, text);
  const forget = el('button', {
    class: 'square', title: remove,
    onclick: () => {
      entries.splice(entries.indexOf(entry), 1);
      drawKeys();
    },
  }, icon('close'));
  return el('tr', {}, el('td', {}, key), ...cells, el('td', { class: 'narrow' }, forget));
}

function drawKeys() {
  const { shortcuts } = drafts;
  setHidden($('shortNone'), shortcuts.length > 0);
  const run = { unset: t('short.set'), press: t('short.press'), remove: t('short.remove') };
  redraw($('shortRows'), shortcuts.map(entry => keyRow(shortcuts, entry, run, functionCells(entry, drawKeys))));
  setHidden($('actNone'), activators.length > 0);
  const light = { unset: t('act.setKey'), press: t('act.press'), remove: t('act.remove') };
  redraw($('actRows'), activators.map(entry => keyRow(activators, entry, light, activatorCells(entry))));
}

let EVENTS = [
  'InputProgram',
  'InputPreview',
  ...[1, 2, 3, 4, 5, 6, 7, 8].map(slot => 'Overlay' + slot),
  'Recording',
  'Streaming',
  'External',
  'FadeToBlack',
  'AudioLevel',
  'AudioMuted',
];

function inputsOf(event) {
  if (event.startsWith('Input')) return cueChoices();
  if (event.startsWith('Overlay')) return [['', t('act.any')], ...cueChoices()];
  return event.startsWith('Audio') ? audioChoices() : null;
}

function threshold(activator) {
  const field = el('input', {
    type: 'number', min: -60, max: 0, value: activator.value || -40, title: t('act.thr'), 'aria-label': t('act.thr'),
    onchange: () => { activator.value = field.value = String(clamp(Number(field.value) || 0, -60, 0)); },
  });
  return field;
}

function activatorCells(activator) {
  const event = el('select', {
    'aria-label': t('act.event'),
    onchange: () => {
      Object.assign(activator, { event: event.value, input: '', value: '' });
      drawKeys();
    },
  });
  fillSelect(event, EVENTS.map(name => [name, name]), activator.event);
  const details = el('div', { class: 'row' }), inputs = inputsOf(activator.event);
  if (inputs) {
    activator.input ||= inputs[0]?.[0] ?? '';
    details.append(inputChoice(activator, inputs));
  }
  if (activator.event === 'AudioLevel') details.append(threshold(activator));
  return [el('td', {}, event), el('td', {}, details)];
}

// The program does the same to the show's keys.
function followScript(old, name) {
  const plain = text => (text ?? '').trim().toLowerCase();
  for (const shortcut of drafts.shortcuts)
    if (plain(shortcut.function).startsWith('script') && plain(shortcut.value) === plain(old)) shortcut.value = name;
  drawKeys();
}

async function applyShortcuts() {
  const shortcuts = drafts.shortcuts.filter(shortcut => shortcut.key);
  if (JSON.stringify(shortcuts) === JSON.stringify(S.show.shortcuts ?? [])) return;
  await call('shortcuts_set', { shortcuts });
  S.show.shortcuts = shortcuts;
}

async function applyActivators() {
  const kept = activators.filter(activator => activator.key);
  if (JSON.stringify(kept) === JSON.stringify(S.show.activators ?? [])) return;
  await call('activators_set', { activators: kept });
  S.show.activators = kept;
}

function drawControllers(names) {
  setHidden($('controllers'), !names.length);
  $('controllers').textContent = t('sc.devices', { list: names.join(', ') });
}

addToSettingsTab('keys', {
  open() {
    drawControllers([]);
    call('controllers_list').then(drawControllers, () => {});
    drafts.shortcuts = structuredClone(S.show.shortcuts ?? []);
    activators = structuredClone(S.show.activators ?? []);
    drawKeys();
  },
  async apply() {
    await applyShortcuts();
    await applyActivators();
  },
}, `
  <h3 data-i18n="short.title"></h3>
  <p id="controllers" class="note"></p>
  <table id="shortRows" class="rows functions"></table>
  <p id="shortNone" class="note" data-i18n="short.none"></p>
  <div class="toolbar"><button type="button" id="btnAddShortcut" data-i18n="short.add"></button>
    <button type="button" id="btnScripts" data-i18n="short.scripts"></button></div>
  <h3 data-i18n="act.title"></h3>
  <table id="actRows" class="rows functions"></table>
  <p id="actNone" class="note" data-i18n="act.empty"></p>
  <div class="toolbar"><button type="button" id="btnAddActivator" data-i18n="act.add"></button></div>
`);

function addEntry(entries, button, entry) {
  entries.push(entry);
  drawKeys();
  button.scrollIntoView({ block: 'nearest' });
}

when('start', () => {
  $('btnAddShortcut').onclick = ({ target }) =>
    addEntry(drafts.shortcuts, target, { key: '', function: 'Cut', input: '', value: '' });
  $('btnAddActivator').onclick = ({ target }) =>
    addEntry(activators, target, { key: '', event: 'InputProgram', input: '', value: '' });
  $('btnScripts').onclick = () => {
    learnKey(null);
    openScripts(followScript);
  };
});
when('language', () => { if ($('dlgSettings').open) drawKeys(); });

addTexts({
  'short.title': ['Keys of this show', 'Phím của chương trình này'],
  'short.add': ['+ Shortcut', '+ Phím tắt'],
  'short.scripts': ['Scripts…', 'Script…'],
  'short.none': ['No shortcut yet.', 'Chưa có phím tắt.'],
  'short.set': ['Click to set key', 'Nhấp để gán phím'],
  'short.press': ['Press a key / MIDI…', 'Nhấn phím / MIDI…'],
  'sc.devices': ['Connected: {list}', 'Đang kết nối: {list}'],
  'short.remove': ['Remove this shortcut', 'Bỏ phím tắt này'],
  'act.title': ['Lights of controllers', 'Đèn của thiết bị điều khiển'],
  'act.add': ['+ Activator', '+ Activator'],
  'act.press': ['Press a MIDI button…', 'Nhấn một nút MIDI…'],
  'act.setKey': ['Click, then press a MIDI button', 'Nhấp rồi nhấn một nút MIDI'],
  'act.any': ['(any input)', '(input bất kỳ)'],
  'act.empty': [
    'No light yet: a key can be lit while an input is on air, a recording runs or a microphone is loud.',
    'Chưa có đèn nào: một phím có thể sáng khi input đang lên hình, đang ghi hình hoặc micro to.',
  ],
  'act.thr': ['Lit above this level, in dB', 'Sáng khi vượt mức này, theo dB'],
  'act.event': ['Lit while', 'Sáng khi'],
  'act.remove': ['Remove this light', 'Bỏ đèn này'],
});
