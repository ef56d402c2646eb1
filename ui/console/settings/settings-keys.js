// Settings, Hotkeys: which keys the engine's commands have. Edited in a copy, sent on Apply.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, el, redraw, S, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { ENGINE_COMMANDS, keyText, useOfKey } from '../common/key-names.js';
import { drawKeyHints, learnKey } from '../program/keys.js';
import { drawTransitions } from '../program/transitions.js';
import { addSettingsTab } from './settings.js';

// Those of the show are beside them: neither may take a key from the other without a word.
export let drafts = { hotkeys: {}, shortcuts: [] };

function learnFor(command, said = t('key.press')) {
  learnKey(combination => {
    if (!combination) return renderKeyRows();
    const { hotkeys, shortcuts } = drafts, use = useOfKey(combination, { shortcuts });
    if (use) return learnFor(command, t('key.taken', { key: keyText(combination), use }));
    // One key does one thing.
    for (const other of Object.keys(hotkeys)) hotkeys[other] = hotkeys[other].filter(key => key !== combination);
    (hotkeys[command] ??= []).push(combination);
    renderKeyRows();
    $('keyRows').querySelector(`[data-learn=${command}]`).focus();
  }, { keyboardOnly: true });
  renderKeyRows();
  const button = $('keyRows').querySelector(`[data-learn=${command}]`);
  button.textContent = said;
  button.classList.add('learning');
}

function renderKeyRows() {
  redraw($('keyRows'), ENGINE_COMMANDS.map(command => {
    const keys = drafts.hotkeys[command] ?? [];
    const learn = el('button', {
      class: 'mini', title: t('key.add'),
      onclick: () => learnFor(command),
      'data-learn': command,
    }, icon('plus'));
    return el(
      'tr',
      {},
      el('td', {}, t('cmd.' + command)),
      el(
        'td',
        {},
        el(
          'div',
          { class: 'keycaps' },
          keys.map(key =>
            el(
              'span',
              { class: 'keycap' },
              keyText(key),
              el(
                'button',
                {
                  title: t('key.remove.title'),
                  onclick: () => {
                    drafts.hotkeys[command] = keys.filter(other => other !== key);
                    renderKeyRows();
                  },
                },
                icon('close'),
              ),
            ),
          ),
          learn,
        ),
      ),
    );
  }));
}

async function applyKeys() {
  await call('set_hotkeys', { hotkeys: drafts.hotkeys });
  S.settings.hotkeys = drafts.hotkeys;
  drawKeyHints();
  drawTransitions();
}

// The defaults that no shortcut of the show has. `taken` gets the others, in words.
function freeKeys(defaults, shortcuts, taken = []) {
  const isFree = key => {
    const use = useOfKey(key, { shortcuts });
    if (use) taken.push(t('key.taken', { key: keyText(key), use }));
    return !use;
  };
  return Object.fromEntries(Object.entries(defaults).map(([command, keys]) => [command, keys.filter(isFree)]));
}

async function resetKeys() {
  const { hotkeys } = await call('reset_hotkeys'), taken = [];
  drafts.hotkeys = freeKeys(hotkeys, drafts.shortcuts, taken);
  // These hold at once, also when the dialog is cancelled: then the show's shortcuts are those it has.
  const present = S.settings.hotkeys = freeKeys(hotkeys, S.show.shortcuts ?? []);
  renderKeyRows();
  if (taken.length) toast(taken.join('\n'), true);
  await call('set_hotkeys', { hotkeys: present });
}

addSettingsTab('keys', 'settings.hotkeys', {
  open() {
    drafts.hotkeys = structuredClone(S.settings.hotkeys ?? {});
    renderKeyRows();
  },
  apply: applyKeys,
}, `
  <table id="keyRows" class="rows keys"></table>
  <div class="toolbar"><button type="button" id="keysReset" data-i18n="settings.resetKeys"></button></div>
  <p class="note" data-i18n="settings.keysNote"></p>
`);

when('start', () => {
  $('keysReset').onclick = resetKeys;
  // Whoever turns to something else does not want to learn a key any more.
  $('setTabs').addEventListener('click', () => learnKey(null));
  $('dlgSettings').addEventListener('close', () => learnKey(null));
});
when('language', () => { if ($('dlgSettings').open) renderKeyRows(); });

addTexts({
  'settings.hotkeys': ['Hotkeys', 'Phím tắt'],
  'settings.resetKeys': ['Defaults', 'Mặc định'],
  'settings.keysNote': [
    'Hotkeys work while this window has the keyboard. A key given to another command moves there.',
    'Phím tắt hoạt động khi cửa sổ này đang nhận bàn phím. Phím gán cho lệnh khác sẽ chuyển sang lệnh đó.',
  ],
  'key.add': ['Add a key', 'Thêm phím'],
  'key.press': ['Press a key…', 'Nhấn một phím…'],
  'key.remove.title': ['Remove this key', 'Bỏ phím này'],
});
