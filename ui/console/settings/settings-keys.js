// Settings, Hotkeys: which keys the engine's commands have. Edited in a copy, sent on Apply.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, el, redraw, S, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { ENGINE_COMMANDS, keyText } from '../common/key-names.js';
import { drawKeyHints, learnKey } from '../program/keys.js';
import { drawTransitions } from '../program/transitions.js';
import { addSettingsTab } from './settings.js';

let keyDraft = {};

function renderKeyRows() {
  redraw($('keyRows'), ENGINE_COMMANDS.map(command => {
    const keys = keyDraft[command] ?? [];
    const learn = el('button', {
      class: 'mini', title: t('key.add'),
      onclick: () => {
        renderKeyRows();
        const button = $('keyRows').querySelector(`[data-learn=${command}]`);
        button.textContent = t('key.press');
        button.classList.add('learning');
        learnKey(combination => {
          // One key does one thing.
          for (const other of Object.keys(keyDraft))
            keyDraft[other] = keyDraft[other].filter(key => key !== combination);
          (keyDraft[command] ??= []).push(combination);
          renderKeyRows();
          $('keyRows').querySelector(`[data-learn=${command}]`).focus();
        });
      },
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
                    keyDraft[command] = keys.filter(other => other !== key);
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
  await call('set_hotkeys', { hotkeys: keyDraft });
  S.settings.hotkeys = keyDraft;
  drawKeyHints();
  drawTransitions();
}

addSettingsTab('keys', 'settings.hotkeys', {
  open() {
    keyDraft = structuredClone(S.settings.hotkeys ?? {});
    renderKeyRows();
  },
  apply: applyKeys,
}, `
  <table id="keyRows" class="rows keys"></table>
  <div class="toolbar"><button type="button" id="keysReset" data-i18n="settings.resetKeys"></button></div>
  <p class="note" data-i18n="settings.keysNote"></p>
`);

when('start', () => {
  $('keysReset').onclick = async () => {
    const settings = await call('reset_hotkeys');
    keyDraft = structuredClone(settings.hotkeys);
    S.settings.hotkeys = settings.hotkeys;
    renderKeyRows();
  };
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
