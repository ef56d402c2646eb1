// The keyboard. Show keys work wherever the operator last clicked; only a text field and a control reached with
// the tabulator keep their keys. Other parts of the program send key presses to the document itself, so the
// target need not be an element.

import { addTexts, t } from '../../shared/i18n.js';
import { $, S, setTitle, showActions, when } from '../common/core.js';
import { openDialogs, setTabbed, tabbed, takesText, toast } from '../common/dialogs.js';
import { call, cmd } from '../common/commands.js';
import { commandOfKey, FIXED_KEYS, keyHint, keyText } from '../common/key-names.js';
import { menuKey } from '../common/menus.js';
import { selectChannel } from '../common/state.js';
import { toggleFullscreen, toggleFullscreenMenu } from './screens.js';

// While a key is being learned, the next one does nothing else, whatever device it is on: it may be the one that cuts.
// `use` gets its name, or null when none comes: someone else learns one, or half a minute is over.
let learning = null;  // {use, keyboardOnly, devicesOnly, end}
export function learnKey(use, { keyboardOnly = false, devicesOnly = false } = {}) {
  endLearning(null);
  if (!use) return;
  learning = { use, keyboardOnly, devicesOnly, end: setTimeout(() => endLearning(null), 30000) };
  invoke('learn_key', { on: true }).catch(() => {});
}
function endLearning(key) {
  if (!learning) return;
  const { use, end } = learning;
  clearTimeout(end);
  learning = null;
  invoke('learn_key', { on: false }).catch(() => {});
  use(key);
}
export function learnsKey() { return Boolean(learning); }
// A key of a gamepad, a panel or a MIDI controller.
export function offerKey(key) { if (!learning?.keyboardOnly) endLearning(key); }

let MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta', 'AltGraph'];
let CONTROL_KEYS = ['Enter', ' ', 'ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'Delete', 'F2'];
// The speaker's clicker sends these, whatever the operator has open.
let CLICKER_KEYS = ['PageDown', 'PageUp'];
let STEPS = ['NextStep', 'PrevStep', 'NextItem', 'PrevItem'];
// A held key goes on doing these. All else would flicker: BLACK goes off again at the second press.
let REPEATED = [...STEPS, 'PreviewNext', 'PreviewPrev'];

function combinationOf(event) {
  return (event.ctrlKey ? 'Ctrl+' : '') + (event.altKey ? 'Alt+' : '') + (event.shiftKey ? 'Shift+' : '') + event.code;
}

// --- Whose a key press is ---

// A key that closes something stays its own while it is held, and for half a second more: whoever saves a name with Enter
// and presses it again does not mean the show. `owner` is 'closed' after a dialog, a menu or a window. It is 'left' after a
// text field that gave the keyboard away, as when it folds up: then all keys are kept, for whoever types on. `order` is the
// place of the dialog that had the key: Enter is kept from those below it, too, which it would save and close.
let kept = { owner: '', codes: [], at: 0, order: 0 };
let AFTERWARDS = 500;
let TYPED = null;
// What may have closed a file dialog: it doesn't say so.
let CLOSING_KEYS = ['Enter', 'NumpadEnter', 'Space', 'Escape'];
function keepKeys(owner, codes, order = openDialogs().pop()?.order ?? 0) {
  kept = { owner, codes, at: performance.now(), order };
}
function keepClosingKeys() { keepKeys('closed', CLOSING_KEYS, Infinity); }
function isKept(code) { return kept.codes === TYPED || kept.codes.includes(code); }
function keeperOf(event) {
  if (!isKept(event.code)) return '';
  if (event.repeat || event.timeStamp - kept.at < AFTERWARDS) {
    kept.at = performance.now();
    return kept.owner;
  }
  kept.codes = [];
  return '';
}

function filesOpen() { return document.body.hasAttribute('picking'); }

function ownerOf(event) {
  const focus = document.activeElement, dialog = openDialogs().pop();
  if (dialog) return event.key === 'Enter' && dialog.order < kept.order && keeperOf(event) ? 'closed' : 'dialog';
  if (document.querySelector('.ctxmenu') || (event.key === 'Escape' && !$('fsMenu').hidden)) return 'menu';
  const keeper = keeperOf(event);
  if (keeper === 'closed') return keeper;
  if (event.isTrusted && takesText(focus)) return 'field';
  if (keeper) return keeper;
  if (!event.isTrusted) return 'show';  // pressed in another window: the focus of this one is not meant
  const reached = tabbed && focus && focus !== document.body;
  return reached && CONTROL_KEYS.includes(event.key) && !event.ctrlKey ? 'control' : 'show';
}

// What a clicker's key scrolls there, as long as something is left to scroll.
function scrolledBy(key, owner) {
  const scrolls = ({ scrollTop, scrollHeight, clientHeight }) =>
    key === 'PageDown' ? scrollTop + clientHeight < scrollHeight - 1 : scrollTop > 0;
  const around = [];
  if (owner === 'field') around.push(document.activeElement);
  if (owner === 'dialog') {
    const dialog = openDialogs().pop();
    for (let node = document.activeElement; dialog.contains(node); node = node.parentElement) around.push(node);
    around.push(...dialog.querySelectorAll('.body'));
  }
  return around.find(node => ['auto', 'scroll'].includes(getComputedStyle(node).overflowY) && scrolls(node));
}

// Whether the key scrolls what is open, instead of turning Program's pages. Held, it goes on with what it has begun.
let scrolling = false;
function scrollsOpen(event, owner) {
  const node = scrolledBy(event.code, owner);
  if (!event.repeat) scrolling = Boolean(node);
  if (!scrolling) return false;
  if (owner === 'dialog') sayScrolled(event.code);
  // The browser scrolls only what the focus is in.
  if (!node?.contains(document.activeElement)) node?.scrollBy(0, node.clientHeight * (event.code === 'PageDown' ? 0.9 : -0.9));
  return true;
}
function sayScrolled(key) { if (S.engine?.program) toast(t('key.scrolls', { key: keyText(key) })); }

// --- What it does ---

let escapes = [];

// Three in a row free screens that a picture of the show covers, the console's as well.
function countEscape() {
  const now = performance.now();
  escapes = [...escapes.filter(at => now - at <= 1500), now];
  if (escapes.length < 3) return false;
  escapes = [];
  if (S.outputs.every(output => output.released)) return false;
  call('set_outputs_released', { on: true }).then(() => toast(t('release.hiddenToast'), true));
  return true;
}

function onKey(event) {
  if (MODIFIERS.includes(event.key)) return;
  const combination = combinationOf(event), used = () => {
    event.preventDefault();
    event.stopPropagation();
  };
  if (event.key === 'Tab') setTabbed(true);

  if (learning && !learning.devicesOnly) {
    used();
    return endLearning(combination);
  }
  const fixed = FIXED_KEYS[combination];
  if (fixed === 'fullscreen') {
    used();
    return event.repeat || toggleFullscreen();
  }

  const owner = ownerOf(event), closes = ['dialog', 'menu', 'closed'].includes(owner);
  // Whoever only leaves dialogs keeps the projector. Behind a picture nobody sees that a dialog is open.
  if (event.key === 'Escape' && !event.repeat && (!closes || S.outputs.some(output => output.sameScreen && !output.inTile))) {
    if (countEscape()) return used();
  }
  const command = commandOfKey(combination);
  if (CLICKER_KEYS.includes(combination) && STEPS.includes(command) && owner !== 'show') {
    if (scrollsOpen(event, owner)) return;
    used();
    return cmd('command', { cmd: command });
  }

  if (['closed', 'left'].includes(owner)) return used();
  if (closes) keepKeys('closed', [event.code]);
  if (owner === 'dialog') return;
  if (owner === 'menu') {
    used();
    if (!menuKey(event)) toggleFullscreenMenu(false);
    return;
  }
  if (fixed) {
    used();
    if (fixed !== 'save') {
      selectChannel(Number(fixed) - 1);
      return $('mvTiles').querySelector('.active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    }
    return event.repeat || showActions.save();
  }
  if (owner === 'field' && event.key === 'Escape') document.activeElement.blur();
  if (owner !== 'show') return;

  if (!command) {
    if (event.repeat || !S.show.shortcuts?.some(shortcut => shortcut.key === combination)) return;
    used();
    return call('shortcut_run', { key: combination }).catch(() => {});
  }
  used();
  if (event.repeat && !REPEATED.includes(command)) return;
  if (command === 'Jump') {
    if (!event.isTrusted) call('console_keys').catch(() => {});  // pressed in another window: the number is typed here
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
  let byMouse = false;  // what the mouse closes, no key has closed
  document.addEventListener('keydown', event => {
    byMouse = false;
    onKey(event);
  }, true);
  // A button closes its dialog when the space bar comes up, and a busy page closes one late.
  const later = () => { kept.at = performance.now(); };
  document.addEventListener('keyup', event => { if (isKept(event.code)) later(); }, true);
  document.addEventListener('close', later, true);
  document.addEventListener('pointerdown', () => {
    setTabbed(false);
    byMouse = true;
    kept.codes = [];
  }, true);
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    const goesOn = relatedTarget || document.activeElement === target;  // in another field, or when the window has the focus again
    if (!byMouse && !goesOn && takesText(target) && !target.closest('dialog:not(.beside)')) keepKeys('left', TYPED);
  });
  listen('closed-by-key', code => keepKeys('closed', [code]));  // another of the operator's windows
  // After a file dialog, the page may have the keyboard back before it hears what was chosen.
  addEventListener('focus', () => { if (filesOpen()) keepClosingKeys(); });
  new MutationObserver(() => { if (!filesOpen()) keepClosingKeys(); })
    .observe(document.body, { attributeFilter: ['picking'] });
  listen('midi', ({ key }) => offerKey(key));
  // Pressed while another of the operator's windows has the keyboard.
  listen('key', press => document.dispatchEvent(new KeyboardEvent('keydown', press)));
  // The speaker's clicker while a file dialog has the keyboard.
  listen('clicker', ({ key, scrolls }) => {
    const command = commandOfKey(key);
    if (STEPS.includes(command)) scrolls ? sayScrolled(key) : cmd('command', { cmd: command });
  });
  // A button or slider that was used with the mouse gives the keyboard back to the show.
  document.addEventListener('click', event => {
    const control = event.target.closest?.('.page button, .page input');
    if (control && !tabbed && !takesText(control)) control.blur();
  });
  document.addEventListener('change', event => {
    if (event.target.closest?.('.page select, .page input[type=range]')) event.target.blur();
  });
});

addTexts({
  'key.scrolls': [
    '{key} scrolls the open dialog: the speaker\'s clicker turns pages again at its end, or when it is closed.',
    '{key} đang cuộn hộp thoại: bút trình chiếu lật trang lại khi đã cuộn hết hoặc khi đóng hộp thoại.',
  ],
});
