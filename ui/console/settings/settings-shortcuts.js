// Settings, Hotkeys: the show's shortcuts, keys that run functions. Edited in a copy, sent on Apply.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, el, redraw, S, setHidden, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { keyText, useOfKey } from '../common/key-names.js';
import { functionCells } from '../program/functions.js';
import { learnKey } from '../program/keys.js';
import { openScripts } from '../program/scripts.js';
import { drafts } from './settings-keys.js';
import { addToSettingsTab } from './settings.js';

let learning = null;  // the shortcut whose key is being learned
let taken = '';       // what the key that was pressed for it does already

function shortcutKeyText(key) {
  const [kind, ...rest] = key.split(':');
  if (kind === 'midi') return `MIDI ${rest[0] === 'cc' ? 'CC' : 'Note'} ${rest[2]} · ch ${Number(rest[1]) + 1}`;
  const devices = { sd: 'Stream Deck', xk: 'X-keys', pad: 'Gamepad' };
  return devices[kind] && rest.length ? `${devices[kind]} ${rest[0]}` : keyText(key);
}

// The next key of the keyboard, a panel, a MIDI device or a gamepad.
function learn(shortcut, said = '') {
  learning = shortcut;
  taken = said;
  learnKey(shortcut && learned);
  drawShortcuts();
}
function learned(key) {
  if (!learning) return;
  const use = useOfKey(key, { hotkeys: drafts.hotkeys });
  if (use) return learn(learning, t('key.taken', { key: keyText(key), use }));
  learning.key = key;
  learn(null);
}

function drawShortcuts() {
  setHidden($('shortNone'), drafts.shortcuts.length > 0);
  redraw($('shortRows'), drafts.shortcuts.map(shortcut => {
    const set = shortcut.key ? shortcutKeyText(shortcut.key) : t('short.set');
    const text = learning === shortcut ? taken || t('short.press') : set;
    const key = el('button', { class: learning === shortcut && 'learning', onclick: () => learn(shortcut) }, text);
    const remove = el('button', {
      class: 'square', title: t('short.remove'),
      onclick: () => {
        drafts.shortcuts.splice(drafts.shortcuts.indexOf(shortcut), 1);
        drawShortcuts();
      },
    }, icon('close'));
    const cells = functionCells(shortcut, drawShortcuts);
    return el('tr', {}, el('td', {}, key), ...cells, el('td', { class: 'narrow' }, remove));
  }));
}

async function applyShortcuts() {
  const shortcuts = drafts.shortcuts.filter(shortcut => shortcut.key);
  if (JSON.stringify(shortcuts) === JSON.stringify(S.show.shortcuts ?? [])) return;
  await call('shortcuts_set', { shortcuts });
  S.show.shortcuts = shortcuts;
}

addToSettingsTab('keys', {
  open() {
    drafts.shortcuts = structuredClone(S.show.shortcuts ?? []);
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
    drafts.shortcuts.push({ key: '', function: 'Cut', input: '', value: '' });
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
