// What needs the operator's attention stays on a banner until it is settled.

import { addTexts, I18N, t } from '../../shared/i18n.js';
import { $, chName, el, S, when } from '../common/core.js';
import { confirmBox } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { selectChannel } from '../common/state.js';
import { recordings } from '../cast/recording.js';
import { openSettings, setTab } from '../settings/settings.js';
import { anyReleased, showsConsole, toggleFullscreenMenu } from './screens.js';
import { updateBanner, updateButtons } from './updates.js';

function banner(kind, text, buttons) {
  return el('div', { class: 'banner ' + kind }, el('span', {}, text), buttons);
}

function drawBanners() {
  const list = [];
  if (anyReleased()) list.push(['bad', t('release.banner')]);

  const warnings = new Map();
  for (const output of S.outputs)
    if (output.warning) warnings.set(output.warning, [...(warnings.get(output.warning) ?? []), output]);
  for (const [text, outputs] of warnings) {
    const where = S.outputs.length < 2 ? '' : outputs.length === S.outputs.length ? t('banner.allScreens')
      : outputs.map(output => chName(output.ch)).join(', ') + ': ';
    // Also without another monitor: who prepares the show at home can see Program in the test window.
    const homeless = outputs.find(({ lost, settings, sameScreen, monitors }) => lost || (!settings.monitor && monitors.length > 1) ||
      (sameScreen && monitors.some(({ device }) => !showsConsole(device))));
    list.push([outputs.some(output => output.lost) ? 'bad' : '', where + text, homeless && { monitorOf: homeless.ch }]);
  }

  if (S.health && S.health.state !== 'ok' && S.health.message) {
    const bad = ['unresponsive', 'needsConfirm', 'failed', 'recovering'].includes(S.health.state);
    list.push([bad ? 'bad' : '', S.health.message, { restart: S.health.canForce }]);
  }

  const update = updateBanner();
  if (update) list.push(update);
  if (S.recovery) list.push(['bad', recoveryText(S.recovery), { recovery: S.recovery.items.length ? 'offer' : 'news' }]);

  if (S.remoteError) list.push(['', t('banner.remote', { e: S.remoteError }), { remote: true }]);

  const box = $('banners'), key = JSON.stringify([list, I18N.lang]);
  if (box.drawnFor === key) return;
  box.drawnFor = key;
  const answer = accept => () => {
    S.recovery = null;
    drawBanners();
    call('recover', { accept });
  };
  const chooseFor = ch => () => {
    selectChannel(ch);
    toggleFullscreenMenu(true);
  };
  const showRemote = () => {
    openSettings();
    setTab('remote');
  };
  const buttons = ({ monitorOf, recovery, restart, remote, update } = {}) => [
    remote && el('button', { onclick: showRemote }, t('top.settings')),
    monitorOf !== undefined && el('button', { onclick: chooseFor(monitorOf) }, t('banner.monitor')),
    recovery === 'offer' && el('button', { class: 'accent', onclick: answer(true) }, t('recovery.accept')),
    recovery && el('button', { onclick: answer(false) }, t('recovery.dismiss')),
    restart && el('button', { class: 'accent', onclick: () => call('ppt_force_restart') }, t('ppt.forceRestart')),
    update && updateButtons(update),
  ].flat();
  box.replaceChildren(...list.map(([kind, text, offers]) => banner(kind, text, buttons(offers))));
}
when('outputs', drawBanners);
when('update', drawBanners);

// How the slide show on air is doing. Good news goes by itself.
let healthTimer = 0;
function onHealth(health) {
  S.health = health;
  drawBanners();
  clearTimeout(healthTimer);
  if (['recovered', 'busy', 'ok'].includes(health?.state)) healthTimer = setTimeout(() => onHealth(null), 6000);
}
when('start', () => listen('ppt-health', onHealth));

// A port that another program holds would be noticed when the first phone finds nobody.
async function checkRemote() {
  S.remoteError = (await invoke('remote_get')).error;
  drawBanners();
}
when('start', () => listen('remote', () => checkRemote().catch(() => {})));
when('ready', () => checkRemote().catch(() => {}));

function recoveryText({ items, ...ran }) {
  const lines = items.map(
    ({ ch, cueName, index }) =>
      (items.length > 1 || ch > 0 ? t('screen.n', { n: ch + 1 }) + ': ' : '') +
      t('recovery.item', { name: cueName || t('recovery.unknown'), i: index }),
  );
  const off = Object.keys(ran).map(what => t('recovery.off.' + what)).join(', ');
  return [t(lines.length ? 'recovery.text' : 'recovery.empty', { items: lines.join('; ') }), off && t('recovery.off', { off })]
    .filter(Boolean).join(' ');
}

// Highlights end with the program.
function lostHighlights({ export: film, events } = S.replay ?? { events: [] }) {
  if (film?.running) return t('exit.export');
  return events.some(({ star, exported }) => star && !exported) ? t('exit.highlights') : '';
}

// The window was asked to close.
async function confirmExit() {
  const many = S.outputs.length > 1;
  const live = S.chans
    .filter(channel => channel.program)
    .map(channel => `"${channel.program.cue.displayName}"` + (many ? ` (${chName(channel.ch)})` : ''));
  const text =
    (live.length ? t('exit.live', { list: live.join(', ') }) : '') +
    (recordings().length ? t('exit.recording') : '') +
    lostHighlights() +
    t('exit.text');
  if (await confirmBox(t('exit.title'), text, t('exit.ok'))) await call('quit_app');
}
// The disk is full: Zuno stays, and tries to save again and again.
async function confirmLoss(folder) {
  if (await confirmBox(t('exit.title'), t('exit.unsaved', { folder }), t('exit.lose'))) await call('quit_app', { withoutChanges: true });
}
when('start', () => {
  listen('confirm-exit', confirmExit);
  listen('changes-unsaved', confirmLoss);
});

addTexts({
  'banner.remote': ['Remote control cannot open a port: {e}', 'Điều khiển từ xa không mở được cổng: {e}'],
  'release.banner': [
    'FULLSCREEN OFF - the audience does not see Zuno. Press “FULLSCREEN” to turn the output back on.',
    'FULLSCREEN ĐANG TẮT - khán giả không thấy Zuno. Nhấn “FULLSCREEN” để bật lại.',
  ],
  'banner.allScreens': ['All screens: ', 'Mọi màn: '],
  'banner.monitor': ['Choose the monitor', 'Chọn màn hình'],
  'recovery.text': [
    'The app closed unexpectedly. Program at that time: {items}.',
    'Ứng dụng đã đóng đột ngột. Program lúc đó: {items}.',
  ],
  'recovery.empty': ['The app closed unexpectedly.', 'Ứng dụng đã đóng đột ngột.'],
  'recovery.off': ['Running then, off now: {off}.', 'Lúc đó đang chạy, giờ đã tắt: {off}.'],
  'recovery.off.recording': ['recording', 'ghi hình'],
  'recovery.off.stream': ['stream', 'livestream'],
  'recovery.off.iso': ['ISO recording', 'ghi hình ISO'],
  'recovery.off.ndi': ['NDI output', 'đầu ra NDI'],
  'recovery.item': ['{name} — slide/page {i}', '{name} — slide/trang {i}'],
  'recovery.unknown': ['(unknown)', '(không rõ)'],
  'recovery.accept': ['Send to Preview', 'Đưa vào Preview'],
  'ppt.forceRestart': ['Force restart PowerPoint', 'Buộc khởi động lại PowerPoint'],
  'recovery.dismiss': ['Dismiss', 'Bỏ qua'],
  'exit.title': ['Quit Zuno', 'Thoát Zuno'],
  'exit.live': ['Program on air: {list}. ', 'Program đang phát: {list}. '],
  'exit.recording': ['A recording is running; its file is saved. ', 'Đang ghi hình; tệp sẽ được lưu. '],
  'exit.export': [
    'Highlights are still being exported; their film will be lost. ',
    'Highlight đang được xuất; video đó sẽ mất. ',
  ],
  'exit.highlights': ['Highlights that are not exported yet will be lost. ', 'Highlight chưa xuất sẽ mất. '],
  'exit.text': ['End the show and quit?', 'Kết thúc chương trình và thoát?'],
  'exit.ok': ['Quit', 'Thoát'],
  'exit.unsaved': [
    'Your last changes cannot be saved. Is there room on the disk of {folder}? Make some and quit again, or the changes are lost.',
    'Không lưu được các thay đổi cuối. Ổ đĩa của {folder} còn chỗ không? Hãy dọn bớt rồi thoát lại, nếu không các thay đổi sẽ mất.',
  ],
  'exit.lose': ['Quit without them', 'Thoát, bỏ thay đổi'],
});
