// Notices, dialogs, and where the keyboard is while one is open.

import { t } from '../../shared/i18n.js';
import { $, when } from './core.js';

let toastTimer = 0;
export function toast(text, info = false) {
  const box = $('toast');
  box.textContent = text;
  box.className = info ? 'toast info show' : 'toast show';
  // Above an open dialog only what lies inside it can be seen.
  (openDialogs().pop() ?? document.body).append(box);
  clearTimeout(toastTimer);
  toastTimer = setTimeout(() => box.classList.remove('show'), 3500);
}

// Those that wait for an answer; a panel beside the show's controls is none.
export function openDialogs() {
  return [...document.querySelectorAll('dialog[open]:not(.beside)')].sort((a, b) => a.order - b.order);
}

export function takesText(node) {
  return (
    node instanceof HTMLElement &&
    (node.matches(
      'textarea, select, input:not([type=range]):not([type=checkbox]):not([type=radio]):not([type=color])',
    ) ||
      node.isContentEditable)
  );
}

export let tabbed = false;  // the focus was last moved with the tabulator
export function setTabbed(on) { tabbed = on; }

let dialogOrder = 0;
let openedByKeyboard = false;

// The browser puts the focus back on the button that opened a dialog. After a click there it would take the show keys.
function releaseFocus() {
  setTabbed(openedByKeyboard);
  if (!tabbed && !takesText(document.activeElement)) document.activeElement?.blur();
}

// Puts a dialog into the page: a heading, `content`, and the buttons OK and Cancel. `title` and `ok` name their texts;
// without them the panel fills in '<id>Title' and '<id>Ok' itself, and `ok: null` leaves the button out. `size` can be
// 'wide' or 'wide tall'; `more` is further content of the lowest row. Whoever reads a field brings it within its limits:
// the browser would refuse to close the dialog, without a word when the field is out of sight.
export function addDialog(id, { title = '', ok = 'common.save', size = '', more = '' }, content) {
  const text = key => key && `data-i18n="${key}"`;
  const okButton = ok === null ? '' : `<button id="${id}Ok" class="accent" value="ok" ${text(ok)}></button>`;
  document.body.insertAdjacentHTML('beforeend', `<dialog id="${id}" class="${size}"><form method="dialog" novalidate>
  <h2 id="${id}Title" ${text(title)}></h2>
  ${content}
  <footer>${okButton}<button type="button" data-close data-i18n="common.cancel"></button>${more}</footer>
</form></dialog>`);
}

// Opens a dialog and gives its return value once it is closed, by a button or by a script's close('ok').
export function openDialog(id) {
  const dialog = $(id);
  if (dialog.open) dialog.close('cancel');
  const order = dialog.order = ++dialogOrder;
  if (!openDialogs().length) openedByKeyboard = tabbed;
  dialog.returnValue = '';
  dialog.showModal();
  if ($('toast').classList.contains('show')) dialog.append($('toast'));
  dialog.querySelector('.body').scrollTop = 0;
  return new Promise(resolve => {
    dialog.addEventListener('close', function closed() {
      if (dialog.order === order && dialog.open) return;  // the late event of an earlier opening
      dialog.removeEventListener('close', closed);
      if (!openDialogs().length) releaseFocus();
      resolve(dialog.order === order ? dialog.returnValue : 'cancel');
    });
  });
}

// Opens a panel beside the show's controls; there is room for one. The keys stay the show's.
export function openBeside(panel) {
  for (const other of document.querySelectorAll('dialog.beside[open]:not(.update)')) other.close();
  panel.show();
  document.activeElement?.blur();
}

// The keyboard rests on Cancel: Enter and Space are show keys, and a question may come up while they are pressed.
export async function confirmBox(title, text, okLabel = t('common.ok')) {
  $('confirmTitle').textContent = title;
  $('confirmText').textContent = text;
  $('confirmOk').textContent = okLabel;
  return await openDialog('dlgConfirm') === 'ok';
}

// For a question that comes up by itself: it waits until the one the operator is answering is closed. `withdrawal`, an
// AbortSignal, takes it away again when there is nothing left to ask.
export async function confirmNext(title, text, okLabel, withdrawal) {
  const dialog = $('dlgConfirm');
  while (dialog.open) await new Promise(resolve => dialog.addEventListener('close', resolve, { once: true }));
  if (withdrawal?.aborted) return false;
  const answer = confirmBox(title, text, okLabel), { order } = dialog;
  withdrawal?.addEventListener('abort', () => { if (dialog.order === order) dialog.close('cancel'); });
  return answer;
}

// After its last control the browser would go to its own buttons, which this window has not.
function goRound(event) {
  const dialog = openDialogs().pop();
  if (event.key !== 'Tab' || !dialog) return;
  const stops = [...dialog.querySelectorAll('button, input, select, textarea, summary, [tabindex]')]
    .filter(node => node.tabIndex >= 0 && !node.disabled && node.offsetParent);
  if (event.shiftKey) stops.reverse();
  if (document.activeElement !== stops.at(-1)) return;
  event.preventDefault();
  stops[0].focus();
}

when('start', () => {
  document.addEventListener('keydown', goRound);
  // Without a button for it, Enter in the only field of a dialog would close it all the same.
  document.addEventListener('submit', event => { if (!event.submitter) event.preventDefault(); });
  for (const button of document.querySelectorAll('[data-close]'))
    button.onclick = () => button.closest('dialog').close('cancel');
  // A notice inside a dialog goes on when the dialog closes.
  document.addEventListener(
    'close',
    () => {
      if (!$('toast').closest('dialog')?.open) document.body.append($('toast'));
    },
    true,
  );
});
