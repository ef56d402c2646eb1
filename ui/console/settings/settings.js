// The settings dialog: its frame and the order of its tabs. Each tab is a file of its own, settings-<tab>.js.

import { addTexts } from '../../shared/i18n.js';
import { $, el, LS, setClass, setHidden, showActions } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';

let TABS = ['general', 'outputs', 'remote', 'keys', 'perf'];
// Applied in this order: the remote controls first, because a port that is in use stops nothing else.
let APPLIED = ['remote', 'outputs', 'keys', 'general', 'perf'];
let tabs = [];

// `open` fills the tab when the dialog opens. On Apply every tab's `check` may ask the operator and give false: then
// nothing is sent, and the dialog is there again with all that was edited. Else every `apply` sends it.
export function addSettingsTab(name, title, { open, check, apply }, content) {
  const next = [...$('setTabs').children].find(tab => TABS.indexOf(tab.dataset.stab) > TABS.indexOf(name));
  const button = el('button', { role: 'tab', 'data-stab': name, 'data-i18n': title, onclick: () => setTab(name) });
  $('setTabs').insertBefore(button, next ?? null);
  const pane = el('div', { class: 'form', 'data-spane': name });
  pane.innerHTML = content;
  $('dlgSettings').querySelector('.body').append(pane);
  addPart({ name, open, check, apply });
}

// Further content for a tab that another file has made: import that one first.
export function addToSettingsTab(name, { open, check, apply }, content) {
  $('dlgSettings').querySelector(`[data-spane=${name}]`).insertAdjacentHTML('beforeend', content);
  addPart({ name, open, check, apply });
}

function addPart(part) {
  tabs.push(part);
  tabs.sort((a, b) => APPLIED.indexOf(a.name) - APPLIED.indexOf(b.name));
}

export function openSettings() {
  for (const { open } of tabs) open();
  setTab(LS.get('setTab', 'general'));
  return showSettings();
}
showActions.settings = openSettings;

function showSettings() {
  const closed = openDialog('dlgSettings');
  closed.then(answer => { if (answer === 'ok') return applySettings(); });
  return closed;
}

export function setTab(name) {
  if (!$('dlgSettings').querySelector(`[data-spane=${name}]`)) name = 'general';
  LS.set('setTab', name);
  for (const button of $('setTabs').children) {
    setClass(button, 'on', button.dataset.stab === name);
    button.autofocus = button.dataset.stab === name;
  }
  for (const pane of $('dlgSettings').querySelectorAll('[data-spane]')) setHidden(pane, pane.dataset.spane !== name);
}

async function applySettings() {
  for (const { check } of tabs) if (check && !await check()) return void showSettings();
  for (const { apply } of tabs) await apply?.();
}

addDialog('dlgSettings', { title: 'top.settings', size: 'wide tall', ok: 'settings.apply' }, `
  <div class="tabs" role="tablist" id="setTabs"></div>
  <div class="body"></div>
`);

addTexts({
  'top.settings': ['Settings', 'Cài đặt'],
  'settings.apply': ['Apply', 'Áp dụng'],
});
