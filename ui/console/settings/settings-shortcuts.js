// Settings, Hotkeys: the show's shortcuts, keys that run functions. Edited in a copy, sent on Apply.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, el, redraw, S, setHidden, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { keyText } from '../common/key-names.js';
import { functionCells } from '../program/functions.js';
import { learnKey } from '../program/keys.js';
import { openScripts } from '../program/scripts.js';
import { addToSettingsTab } from './settings.js';

let draft = [];
let learning = null;  // the shortcut whose key is being learned

function shortcutKeyText(key) {
  const [kind, ...rest] = key.split(':');
  if (kind === 'midi') return `MIDI ${rest[0] === 'cc' ? 'CC' : 'Note'} ${rest[2]} · ch ${Number(rest[1]) + 1}`;
  const devices = { sd: 'Stream Deck', xk: 'X-keys', pad: 'Gamepad' };
  return devices[kind] && rest.length ? `${devices[kind]} ${rest[0]}` : keyText(key);
}

// The next key of the keyboard, a panel, a MIDI device or a gamepad.
function learn(shortcut) {
  learning = shortcut;
  learnKey(shortcut && learned);
  drawShortcuts();
}
function learned(key) {
  if (!learning) return;
  learning.key = key;
  learn(null);
}

function drawShortcuts() {
  setHidden($('shortNone'), draft.length > 0);
  redraw($('shortRows'), draft.map(shortcut => {
    const set = shortcut.key ? shortcutKeyText(shortcut.key) : t('short.set');
    const text = learning === shortcut ? t('short.press') : set;
    const key = el('button', { class: learning === shortcut && 'learning', onclick: () => learn(shortcut) }, text);
    const remove = el('button', {
      class: 'square', title: t('short.remove'),
      onclick: () => {
        draft.splice(draft.indexOf(shortcut), 1);
        drawShortcuts();
      },
    }, icon('close'));
    const cells = functionCells(shortcut, drawShortcuts);
    return el('tr', {}, el('td', {}, key), ...cells, el('td', { class: 'narrow' }, remove));
  }));
}

async function applyShortcuts() {
  const shortcuts = draft.filter(shortcut => shortcut.key);
  if (JSON.stringify(shortcuts) === JSON.stringify(S.show.shortcuts ?? [])) return;
  await call('shortcuts_set', { shortcuts });
  S.show.shortcuts = shortcuts;
}

addToSettingsTab('keys', {
  open() {
    draft = structuredClone(S.show.shortcuts ?? []);
    learning = null;
    drawShortcuts();
  },
  apply: applyShortcuts,
}, `
  <h3 data-i18n="short.title"></h3>
  <table id="shortRows" class="rows functions"></table>
  <p id="shortNone" class="note" data-i18n="short.none"></p>
  <div class="toolbar"><button type="button" id="btnAddShortcut" data-i18n="short.add"></button>
    <button type="button" id="btnScripts" data-i18n="short.scripts"></button></div>
`);

when('start', () => {
  $('btnAddShortcut').onclick = () => {
    draft.push({ key: '', function: 'Cut', input: '', value: '' });
    drawShortcuts();
    $('btnAddShortcut').scrollIntoView({ block: 'nearest' });
  };
  $('btnScripts').onclick = () => {
    $('dlgSettings').close('cancel');
    openScripts();
  };
  listen('midi', payload => learned(payload.key));
  $('dlgSettings').addEventListener('close', () => { learning = null; });
});
when('language', () => { if ($('dlgSettings').open) drawShortcuts(); });

addTexts({
  'short.title': ['Keys of this show', 'Phím của chương trình này'],
  'short.add': ['+ Shortcut', '+ Phím tắt'],
  'short.scripts': ['Scripts…', 'Script…'],
  'short.none': ['No shortcut yet.', 'Chưa có phím tắt.'],
  'short.set': ['Click to set key', 'Nhấp để gán phím'],
  'short.press': ['Press a key / MIDI…', 'Nhấn phím / MIDI…'],
  'short.remove': ['Remove this shortcut', 'Bỏ phím tắt này'],
});
