// The keyboard. Show keys work wherever the operator last clicked; only a text field and a control reached with
// the tabulator keep their keys. Other parts of the program send key presses to the document itself, so the
// target need not be an element.

import { t } from '../../shared/i18n.js';
import { $, S, setTitle, showActions, when } from '../common/core.js';
import { openDialogs, setTabbed, tabbed, takesText, toast } from '../common/dialogs.js';
import { call, cmd } from '../common/commands.js';
import { ENGINE_COMMANDS, keyHint } from '../common/key-names.js';
import { menuKey } from '../common/menus.js';
import { selectChannel } from '../common/state.js';
import { toggleFullscreen, toggleFullscreenMenu } from './screens.js';

let keyCapture = null;  // takes the next key combination while one is being learned
export function learnKey(use) { keyCapture = use; }

let MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta', 'AltGraph'];
let CONTROL_KEYS = ['Enter', ' ', 'ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'Delete', 'F2'];

function combinationOf(event) {
  return (event.ctrlKey ? 'Ctrl+' : '') + (event.altKey ? 'Alt+' : '') + (event.shiftKey ? 'Shift+' : '') + event.code;
}

let escapes = [];

function onKey(event) {
  if (MODIFIERS.includes(event.key)) return;
  const combination = combinationOf(event), used = () => {
    event.preventDefault();
    event.stopPropagation();
  };
  if (event.key === 'Tab') setTabbed(true);

  if (keyCapture) {
    used();
    const learn = keyCapture;
    keyCapture = null;
    return learn(combination);
  }
  if (combination === 'Ctrl+Shift+KeyF') {
    used();
    return toggleFullscreen();
  }
  if (event.key === 'Escape' && !event.repeat) {
    const now = performance.now();
    escapes = [...escapes.filter(at => now - at <= 1500), now];
    if (escapes.length >= 3) {
      escapes = [];
      if (S.outputs.some(output => !output.released)) {
        used();
        return call('set_outputs_released', { on: true }).then(() => toast(t('release.hiddenToast'), true));
      }
    }
  }
  if (openDialogs().length) return;
  if (menuKey(event)) return used();
  if (event.key === 'Escape' && !$('fsMenu').hidden) {
    used();
    return toggleFullscreenMenu(false);
  }
  if (combination === 'Ctrl+KeyS') {
    used();
    return showActions.save();
  }
  const digit = /^Ctrl\+(?:Digit|Numpad)([1-9])$/.exec(combination);
  if (digit) {
    used();
    return selectChannel(Number(digit[1]) - 1);
  }
  const focus = document.activeElement;
  if (takesText(focus)) {
    if (event.key === 'Escape') focus.blur();
    return;
  }
  if (
    tabbed &&
    focus &&
    focus !== document.body &&
    event.isTrusted &&
    CONTROL_KEYS.includes(event.key) &&
    !event.ctrlKey
  )
    return;

  const command = ENGINE_COMMANDS.find(name => S.settings.hotkeys?.[name]?.includes(combination));
  if (!command) {
    if (event.repeat || !S.show.shortcuts?.some(shortcut => shortcut.key === combination)) return;
    used();
    return call('shortcut_run', { key: combination }).catch(() => {});
  }
  used();
  if (command === 'Take' && event.repeat) return;
  if (command === 'Jump') {
    $('jumpInput').focus();
    return $('jumpInput').select();
  }
  cmd('command', { cmd: command });
}

export function drawKeyHints() {
  for (const button of document.querySelectorAll('[data-cmd]')) {
    setTitle(button, t(button.dataset.i18nTitle ?? 'cmd.' + button.dataset.cmd) + keyHint(button.dataset.cmd));
  }
  setTitle($('jumpInput'), t('ctl.jump.title') + keyHint('Jump'));
}
when('language', drawKeyHints);

when('start', () => {
  document.addEventListener('keydown', onKey, true);
  document.addEventListener('pointerdown', () => setTabbed(false), true);
  // Pressed while another of the operator's windows has the keyboard.
  listen('key', press => document.dispatchEvent(new KeyboardEvent('keydown', press)));
  // A button or slider that was used with the mouse gives the keyboard back to the show.
  document.addEventListener('click', event => {
    const control = event.target.closest?.('.page button, .page input');
    if (control && !tabbed && !takesText(control)) control.blur();
  });
  document.addEventListener('change', event => {
    if (event.target.closest?.('.page select, .page input[type=range]')) event.target.blur();
  });
});
