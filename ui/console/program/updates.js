// New versions of the program. One that is wanted installs itself when nothing is on air and nothing runs, after a
// countdown that any take stops.

import { addTexts, I18N, t } from '../../shared/i18n.js';
import { $, el, happened, S, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { toast } from '../common/dialogs.js';

const COUNTDOWN = 30;  // seconds
let left = 0, timer = 0, putOff = '', installing = false;

const notes = ({ notesEn, notesVi }) => (I18N.lang === 'vi' ? notesVi || notesEn : notesEn || notesVi) ?? '';
const isReady = update => update?.phase === 'ready' && update.wanted;
// It may have become mandatory since.
const isPutOff = ({ version, mandatory }) => putOff === version && !mandatory;

// What the banner says, and which buttons it has; nothing without a version.
export function updateBanner() {
  const update = S.update;
  if (!update?.version) return null;
  const { phase, mandatory, version: v, progress } = update;
  const kind = mandatory ? 'bad' : 'info';
  if (phase === 'error') return ['bad', t('upd.failed', { err: update.error ?? '' }), { update: 'retry' }];
  if (phase === 'installing') return [kind, t('upd.installing', { v })];
  if (phase === 'downloading' || (phase === 'available' && mandatory)) {
    return [kind, t(mandatory ? 'upd.mandatoryDownloading' : 'upd.downloading', { v, p: Math.round(progress * 100) })];
  }
  if (isReady(update) && update.live) {
    return [kind, t(mandatory ? 'upd.mandatoryWait' : 'upd.waitProgram', { v, list: update.runs.join(', ') })];
  }
  if (isReady(update) && isPutOff(update)) return [kind, t('upd.ready', { v }), { update: 'now' }];
  if (phase !== 'available' || update.wanted || isPutOff(update)) return null;
  const [first] = notes(update).split('\n');
  return [kind, [t('upd.available', { v }), first].filter(Boolean).join(' '), { update: 'offer' }];
}

export function updateButtons(which) {
  const want = () => call('update_want');
  const retry = () => call('update_check').then(want);  // after a failed start nobody has asked yet
  if (which === 'retry') return [el('button', { onclick: retry }, t('upd.retry'))];
  if (which === 'now') return [el('button', { onclick: install }, t('upd.now'))];
  return [el('button', { class: 'accent', onclick: want }, t('upd.update')), el('button', { onclick: later }, t('upd.later'))];
}

function later() {
  putOff = S.update.version;
  stopCountdown();
  happened('update');
}

async function install() {
  if (installing) return;
  installing = true;
  stopCountdown();
  await call('update_install').catch(() => {});  // the reason has been shown
  installing = false;
}

function stopCountdown() {
  clearInterval(timer);
  timer = 0;
  if ($('dlgUpdate').open) $('dlgUpdate').close();
}

// The answer is asked for anew each second: what has just come on air must not wait for the next event.
async function countDown() {
  onUpdate(await invoke('update_get'));
  if (!timer) return;
  if (--left <= 0) return install();
  drawPanel();
}

function drawPanel() {
  const { version, mandatory } = S.update;
  $('updText').textContent = t('upd.dlgText', { v: version, s: left });
  $('updNotes').textContent = notes(S.update);
  $('updLater').hidden = mandatory;
}

function onUpdate(update) {
  S.update = update;
  happened('update');
  const counts = isReady(update) && !update.live && !isPutOff(update) && !installing;
  if (!counts) return stopCountdown();
  if (timer) return;
  left = COUNTDOWN;
  timer = setInterval(() => countDown().catch(() => {}), 1000);
  drawPanel();
  $('dlgUpdate').open = true;  // show() would take the keyboard from whoever is typing
}

export async function checkForUpdate() {
  const update = await call('update_check');
  onUpdate(update);
  toast(update.version ? t('upd.found', { v: update.version }) : t('upd.upToDate', { v: update.current }), true);
}

when('start', () => {
  listen('update', onUpdate);
  $('updNow').onclick = install;
  $('updLater').onclick = later;
});
when('ready', () => invoke('update_get').then(onUpdate).catch(() => {}));

document.body.insertAdjacentHTML('beforeend', `<dialog id="dlgUpdate" class="beside update">
  <header><h2 data-i18n="upd.dlgTitle"></h2></header>
  <p id="updText"></p>
  <p id="updNotes"></p>
  <footer><button id="updNow" class="accent" data-i18n="upd.now"></button><button id="updLater" data-i18n="upd.later"></button></footer>
</dialog>`);

addTexts({
  'upd.available': ['Zuno {v} is available.', 'Đã có Zuno {v}.'],
  'upd.update': ['Update', 'Cập nhật'],
  'upd.later': ['Later', 'Để sau'],
  'upd.downloading': ['Downloading update {v}… {p}%', 'Đang tải bản cập nhật {v}… {p}%'],
  'upd.mandatoryDownloading': ['Mandatory update {v}: downloading… {p}%', 'Bản cập nhật bắt buộc {v}: đang tải… {p}%'],
  'upd.waitProgram': [
    'Update {v} is ready and will install as soon as this has ended: {list}.',
    'Bản cập nhật {v} đã sẵn sàng, sẽ cài ngay khi kết thúc: {list}.',
  ],
  'upd.mandatoryWait': [
    'Mandatory update {v} will install as soon as this has ended: {list} (it never interrupts a live show).',
    'Bản cập nhật bắt buộc {v} sẽ cài ngay khi kết thúc: {list} (không bao giờ ngắt chương trình đang chạy).',
  ],
  'upd.ready': ['Update {v} is ready.', 'Bản cập nhật {v} đã sẵn sàng.'],
  'upd.installing': ['Installing update {v}…', 'Đang cài bản cập nhật {v}…'],
  'upd.failed': ['Update failed: {err}', 'Cập nhật thất bại: {err}'],
  'upd.retry': ['Retry', 'Thử lại'],
  'upd.dlgTitle': ['Update', 'Cập nhật'],
  'upd.dlgText': [
    'Zuno {v} installs itself in {s} s. Whatever goes on air stops it.',
    'Zuno {v} sẽ tự cài sau {s} giây. Đưa bất cứ gì lên chiếu sẽ dừng việc này.',
  ],
  'upd.now': ['Update now', 'Cập nhật ngay'],
  'upd.check': ['Check for updates', 'Kiểm tra cập nhật'],
  'upd.current': ['Version {v}', 'Phiên bản {v}'],
  'upd.upToDate': ['Zuno is up to date ({v}).', 'Zuno đã là bản mới nhất ({v}).'],
  'upd.found': ['New version found: {v}', 'Có phiên bản mới: {v}'],
});
