// Settings, Remote: phones, control programs, lighting desks and tally lights.

import { addTexts, t } from '../../shared/i18n.js';
import { $, clampInt, el, redraw, setHidden, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { errorText } from '../common/commands.js';
import { addSettingsTab } from './settings.js';

let loaded = null;         // the answer of remote_get
let removesPassword = false;

function typed() {
  return {
    enabled: $('remOn').checked,
    httpPort: clampInt($('remHttp').value, 1024, 65535, 8088),
    tcpPort: clampInt($('remTcp').value, 1024, 65535, 8099),
    tsl: $('remTsl').value.trim(),
    oscPort: clampInt($('remOsc').value, 0, 65535, 0),
    oscReply: $('remOscReply').value.trim(),
  };
}

function fill(state) {
  loaded = state;
  removesPassword = false;
  const { config } = state;
  $('remOn').checked = config.enabled;
  $('remHttp').value = config.httpPort;
  $('remTcp').value = config.tcpPort;
  $('remTsl').value = config.tsl;
  $('remOsc').value = config.oscPort;
  $('remOscReply').value = config.oscReply;
  $('remPassword').value = '';
  drawPassword();
  drawAddresses();
}

function drawPassword() {
  const set = loaded?.passwordSet && !removesPassword;
  $('remPassword').placeholder = set ? '••••••' : t('rem.noPassword');
  setHidden($('remPasswordNone'), !set);
  setHidden($('remOpen'), set);
}

function drawAddresses() {
  if (!loaded) return redraw($('remInfo'), []);
  const { enabled, httpPort, tcpPort } = typed();
  if (!enabled) return redraw($('remInfo'), [el('p', { class: 'note' }, t('rem.off'))]);
  const web = `http://${loaded.ip}:${httpPort}`;
  const state = loaded.error ? t('rem.error', { e: loaded.error }) : t(loaded.running ? 'rem.running' : 'rem.apply');
  redraw($('remInfo'), [
    el('p', { class: loaded.error ? 'warn' : 'note' }, state),
    ...[['Web Controller: ', web + '/'], ['Tally: ', web + '/tally'], ['API: ', web + '/api'],
      ['TCP: ', `${loaded.ip}:${tcpPort}`]].map(([name, address]) =>
      el('p', {}, name, el('span', { class: 'selectable' }, address))),
  ]);
}

async function applyRemote() {
  if (!loaded) return;
  const config = typed(), password = $('remPassword').value;
  const same = Object.entries(config).every(([key, value]) => loaded.config[key] === value);
  // A port that could not be opened is tried again.
  if (same && !password && !removesPassword && !loaded.error) return;
  // null keeps the stored password, an empty one removes it.
  config.password = password || (removesPassword ? '' : null);
  try {
    const state = await invoke('remote_set', { config });
    if (state.error) toast(t('rem.error', { e: state.error }));
  } catch (error) {
    toast(errorText(error));  // the other tabs are applied all the same
  }
}

addSettingsTab('remote', 'rem.tab', {
  open() {
    loaded = null;
    drawAddresses();
    invoke('remote_get').then(fill).catch(error => toast(errorText(error)));
  },
  apply: applyRemote,
}, `
  <label class="check"><input id="remOn" type="checkbox"><span data-i18n="rem.on"></span></label>
  <div class="form pairs">
    <label class="field"><span data-i18n="rem.http"></span><input id="remHttp" type="number" min="1024"
        max="65535"></label>
    <label class="field"><span data-i18n="rem.tcp"></span><input id="remTcp" type="number" min="1024"
        max="65535"></label>
  </div>
  <div class="field"><span data-i18n="rem.password"></span><div class="row"><input id="remPassword" type="password"
      autocomplete="new-password"><button type="button" id="remPasswordNone"
      data-i18n="rem.passwordNone"></button></div></div>
  <p class="note" id="remOpen" data-i18n="rem.open"></p>
  <div id="remInfo"></div>
  <label class="field"><span data-i18n="rem.tsl"></span><input id="remTsl" type="text"
      placeholder="192.168.1.50:8900"></label>
  <div class="form pairs">
    <label class="field"><span data-i18n="rem.osc"></span><input id="remOsc" type="number" min="0" max="65535"></label>
    <label class="field"><span data-i18n="rem.oscReply"></span><input id="remOscReply" type="text"
        data-i18n-placeholder="rem.oscReply.sender"></label>
  </div>
  <p class="note" data-i18n="rem.osc.note"></p>
`);

when('start', () => {
  for (const id of ['remOn', 'remHttp', 'remTcp']) $(id).addEventListener('input', drawAddresses);
  $('remPasswordNone').onclick = () => {
    removesPassword = true;
    $('remPassword').value = '';
    drawPassword();
  };
});
when('language', () => {
  if (!$('dlgSettings').open || !loaded) return;
  drawPassword();
  drawAddresses();
});

addTexts({
  'rem.tab': ['Remote', 'Từ xa'],
  'rem.on': [
    'Phones and control programs may drive the show',
    'Cho phép điện thoại và phần mềm điều khiển chương trình',
  ],
  'rem.http': ['Web port', 'Cổng web'],
  'rem.tcp': ['TCP port', 'Cổng TCP'],
  'rem.password': ['Password', 'Mật khẩu'],
  'rem.noPassword': ['none: everyone in this network', 'không có: mọi người trong mạng'],
  'rem.passwordNone': ['Remove', 'Bỏ'],
  'rem.open': [
    'Without a password, any web page that is open in a browser on this computer can drive the show, too.',
    'Không có mật khẩu thì mọi trang web đang mở trong trình duyệt trên máy này cũng điều khiển được chương trình.',
  ],
  'rem.tsl': ['Tally lights (TSL)', 'Đèn tally (TSL)'],
  'rem.osc': ['OSC port', 'Cổng OSC'],
  'rem.oscReply': ['OSC replies to', 'OSC trả lời tới'],
  'rem.oscReply.sender': ['the sender', 'máy gửi'],
  'rem.osc.note': [
    'OSC obeys everyone in this network, also with a password: lighting desks cannot send one. Port 0 = off.',
    'OSC nghe theo mọi máy trong mạng, kể cả khi có mật khẩu: bàn ánh sáng không gửi được mật khẩu. Cổng 0 = tắt.',
  ],
  'rem.off': [
    'Off. Turn it on and press Apply to open the Web Controller / API.',
    'Đang tắt. Bật lên và nhấn Áp dụng để mở Web Controller / API.',
  ],
  'rem.running': ['● Running', '● Đang chạy'],
  'rem.apply': ['Press Apply to turn it on.', 'Nhấn Áp dụng để bật.'],
  'rem.error': ['Cannot open the port: {e}', 'Không mở được cổng: {e}'],
});
