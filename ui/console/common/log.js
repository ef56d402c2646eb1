// The log drawer: what the program said lately. Warnings that come while it is closed are counted on its button.

import { addTexts } from '../../shared/i18n.js';
import { $, el, S, setClass, setHidden, setText, showActions } from './core.js';
import { toast } from './dialogs.js';
import { call, errorText } from './commands.js';

let LOG_LINES = 400;

function addLog({ time, level, msg }) {
  const list = $('logList'), atEnd = list.scrollTop + list.clientHeight >= list.scrollHeight - 20;
  list.append(el('li', { class: level }, el('time', {}, String(time).slice(11, 19)), el('span', {}, msg)));
  while (list.children.length > LOG_LINES) list.firstChild.remove();
  if (atEnd) list.scrollTop = list.scrollHeight;
}

let early = [];  // what was said while this page asked for all that came before it

function onLog(entry, isNew = true) {
  if (early) return void early.push(entry);
  addLog(entry);
  if (!isNew) return;
  if (entry.level === 'ERROR') toast(entry.msg);
  if (!$('logDrawer').hidden || !['WARN', 'ERROR'].includes(entry.level)) return;
  S.logUnseen++;
  S.logBad ||= entry.level === 'ERROR';
  drawLogCount();
}

function drawLogCount() {
  setHidden($('logCount'), !S.logUnseen);
  setText($('logCount'), S.logUnseen > 99 ? '99+' : String(S.logUnseen));
  setClass($('btnLog'), 'bad', S.logBad);
}

// What went wrong before this page could hear it is news, too, unless the page was only loaded again.
export function takeEarlierLog(entries) {
  const missing = early.filter(({ time, msg }) => !entries.some(entry => entry.time === time && entry.msg === msg));
  early = null;
  const isNew = ({ time }) => Date.now() - new Date(String(time).replace(' ', 'T')) < 60000;
  for (const entry of [...entries, ...missing]) onLog(entry, isNew(entry));
}

export function toggleLog(open = $('logDrawer').hidden) {
  setHidden($('logDrawer'), !open);
  setClass($('btnLog'), 'on', open);
  if (!open) return;
  S.logUnseen = 0;
  S.logBad = false;
  drawLogCount();
  $('logList').scrollTop = $('logList').scrollHeight;
}

export function startLog() {
  $('btnLog').onclick = () => toggleLog();
  $('logClose').onclick = () => toggleLog(false);
  listen('log', onLog);

  // Faults of this page belong in the program's log. What an operator already saw as a notice does not.
  const report = msg => invoke('ui_log', { msg }).catch(() => {});
  addEventListener('error', event => {
    // "ResizeObserver loop" only says that the browser measures again in the next frame.
    if (event.message && !event.message.startsWith('ResizeObserver'))
      report(`${event.message} @ ${event.filename}:${event.lineno}`);
  });
  addEventListener('unhandledrejection', event => {
    event.preventDefault();
    if (!event.reason?.shown) report('Promise: ' + errorText(event.reason));
  });
}

showActions.openLogs = () => call('open_logs');

document.querySelector('.bottom').insertAdjacentHTML('beforeend', `
  <section id="logDrawer" class="log-drawer" hidden>
    <header><b data-i18n="log.head"></b><span class="grow"></span>
      <button class="mini" data-act="openLogs" data-i18n="log.openFolder"></button>
      <button id="logClose" class="mini square" data-icon="close" data-i18n-title="common.close"></button></header>
    <ol id="logList"></ol>
  </section>
`);

addTexts({
  'log.btn': ['Log', 'Nhật ký'],
  'log.btn.title': [
    'What the program reported; the number counts new warnings',
    'Thông báo của chương trình; con số là cảnh báo mới',
  ],
  'log.head': ['Log', 'Nhật ký'],
  'log.openFolder': ['Open folder', 'Mở thư mục'],
});
