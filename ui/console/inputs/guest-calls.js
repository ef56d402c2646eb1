// Guests anywhere join the show by a link: the dialog that invites one, and how their call stands.

import { addTexts, t } from '/shared/i18n.js';
import { $, chName, el, fillSelect, inputChoices, isCall, S, setHidden, when } from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';

let LETTERS = 'abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789';
let SMALL_LETTERS = 'abcdefghijkmnpqrstuvwxyz23456789';
let OUTSIDE_SERVICE = 'https://vdo.ninja/';

function randomText(length, letters) {
  return [...crypto.getRandomValues(new Uint8Array(length))].map(byte => letters[byte % letters.length]).join('');
}

async function copyLink(link) {
  const copied = await navigator.clipboard.writeText(link).then(() => true, () => false);
  if (copied) toast(t('call.copied'), true);
  return copied;
}

// --- The invitation ---

let info = { server: '' };  // the call server and the relay, as they are stored
let room = '', key = '';
let isOwn = () => $('callSvc').value === 'zuno';

function drawLink() {
  $('callGuest').value = isOwn()
    ? `${info.server}/call/${room}`
    : `${OUTSIDE_SERVICE}?push=${room}&webcam&quality=1&label=Guest`;
  $('callRoom').textContent = t('call.room', { room });
  for (const row of $('dlgCall').querySelectorAll('[data-own]')) setHidden(row, !isOwn());
  $('callNote').textContent = t(!isOwn() ? 'call.note' : /^https:\/\/[\d.]+:/.test(info.server) ? 'call.noteZuno' : 'call.noteServer');
}

function newRoom() {
  room = isOwn() ? randomText(20, LETTERS) : 'zuno' + randomText(8, SMALL_LETTERS);
  key = randomText(24, LETTERS);
  drawLink();
}

export async function openCallDialog() {
  fillSelect($('callScreen'), S.outputs.map((_, ch) => [ch, chName(ch)]), S.active);
  $('callName').value = t('call.guest');
  $('callTurnPass').value = '';
  newRoom();
  let closed = openDialog('dlgCall');
  info = await invoke('call_info').catch(() => ({ server: '' }));
  $('callTurn').value = info.turnUrl ?? '';
  $('callTurnUser').value = info.turnUser ?? '';
  $('callTurnPass').placeholder = info.turnSet ? '••••••' : '';
  drawLink();
  // Where something is refused, the same invitation opens again: the guest may have its link by now.
  while (await closed === 'ok' && !(await invite().then(() => true, () => false))) closed = openDialog('dlgCall');
  $('callTurnPass').value = '';
}

async function invite() {
  const name = $('callName').value.trim() || t('call.guest');
  if (!isOwn()) {
    const url = `${OUTSIDE_SERVICE}?view=${room}&cleanoutput&transparent&autoplay`;
    return call('add_canva', { url, name, fallback: null });
  }
  // A relay is often written as a name alone.
  const url = $('callTurn').value.trim().replace(/^turns?:/i, scheme => scheme.toLowerCase())
    .replace(/^[\w.-]+(:\d+)?(\?|$)/, 'turn:$&');
  await call('call_set_turn', { url, user: $('callTurnUser').value, pass: $('callTurnPass').value });
  await call('call_create', { room, key, name, screen: Number($('callScreen').value) });
  toast(t('call.added'), true);
}

when('start', () => {
  $('callSvc').onchange = newRoom;
  $('callNew').onclick = newRoom;
  $('callCopy').onclick = async () => {
    if (!(await copyLink($('callGuest').value))) $('callGuest').select();
  };
});

inputChoices.push({ value: 'addCall', text: 'call', icon: 'camera', open: () => openCallDialog() });

// --- The guest of an input, in its settings ---

// Shows it for as long as the dialog around it is open.
export async function showGuest(box, cue) {
  setHidden(box, !isCall(cue));
  box.replaceChildren();
  if (!isCall(cue)) return;
  const state = el('span', { class: 'value' });
  let link = '';
  box.append(el('span', {}, t('call.state')), el(
    'div', { class: 'row' }, state, el('button', { onclick: () => copyLink(link) }, t('call.copyLink')),
  ));
  do {
    const status = await invoke('call_status', { source: cue.source }).catch(() => null);
    link = status?.guestUrl ?? '';
    state.textContent = t(status?.state === 'connected' ? 'call.connected' : 'call.waiting');
    await new Promise(done => setTimeout(done, 1000));
  } while (state.isConnected && box.closest('dialog').open);
}

addDialog('dlgCall', { title: 'ai2.call', ok: 'canva.add' }, `
  <div class="body form">
    <label class="field"><span data-i18n="call.service"></span><select id="callSvc"><option value="zuno"
        data-i18n="call.svc.zuno"></option><option value="vdo">VDO.Ninja</option></select></label>
    <div class="field"><span data-i18n="call.link"></span><div class="row"><input id="callGuest" type="text"
        readonly><button type="button" id="callCopy" data-i18n="call.copy"></button></div></div>
    <div class="field"><span></span><div class="row"><span id="callRoom" class="note path"></span><button type="button"
        id="callNew" data-i18n="call.new"></button></div></div>
    <label class="field"><span data-i18n="field.displayName"></span><input id="callName" type="text"
        maxlength="40"></label>
    <label class="field" data-own><span data-i18n="call.return"></span><select id="callScreen"></select></label>
    <details data-own><summary data-i18n="call.relay"></summary>
      <label class="field"><span data-i18n="call.turn"></span><input id="callTurn" type="text" spellcheck="false"
          placeholder="turn:relay.example.com:3478"></label>
      <label class="field"><span data-i18n="call.turnUser"></span><input id="callTurnUser" type="text"
          spellcheck="false"></label>
      <label class="field"><span data-i18n="call.turnPass"></span><input id="callTurnPass" type="password"
          autocomplete="off"></label>
    </details>
    <p class="note" id="callNote"></p>
  </div>
`);

addTexts({
  'ai2.call': ['Video call (guest)', 'Gọi video (khách mời)'],
  'ai2.call.d': ['Somebody anywhere joins the show by a link', 'Khách ở bất kỳ đâu vào chương trình bằng một liên kết'],
  'call.service': ['Service', 'Dịch vụ'],
  'call.svc.zuno': ['Zuno (built in)', 'Zuno (có sẵn)'],
  'call.link': ['Link for the guest', 'Liên kết cho khách'],
  'call.copy': ['Copy', 'Sao chép'],
  'call.copied': ['Link copied', 'Đã sao chép liên kết'],
  'call.copyLink': ['Copy the link', 'Sao chép liên kết'],
  'call.room': ['Room {room}', 'Phòng {room}'],
  'call.new': ['New room', 'Phòng mới'],
  'call.guest': ['Guest', 'Khách mời'],
  'call.return': ['Guest sees', 'Khách thấy'],
  'call.relay': ['Relay for difficult networks', 'Máy chuyển tiếp cho mạng khó'],
  'call.turn': ['TURN address', 'Địa chỉ TURN'],
  'call.turnUser': ['User', 'Người dùng'],
  'call.turnPass': ['Password', 'Mật khẩu'],
  'call.added': ['Call added - send the link to the guest', 'Đã thêm cuộc gọi - hãy gửi liên kết cho khách'],
  'call.noteZuno': [
    'For guests in the same network as this computer. Their browser warns of the certificate: they go on all the same. ' +
      'Guests elsewhere need a call server (see the manual) or the other service.',
    'Dành cho khách cùng mạng với máy này. Trình duyệt sẽ cảnh báo chứng chỉ: khách cứ tiếp tục. ' +
      'Khách ở nơi khác cần máy chủ cuộc gọi (xem hướng dẫn) hoặc dịch vụ kia.',
  ],
  'call.noteServer': [
    'For guests anywhere. They open the link in a browser and install nothing.',
    'Dành cho khách ở bất kỳ đâu. Khách mở liên kết bằng trình duyệt, không cần cài gì.',
  ],
  'call.note': [
    'For guests anywhere, by an outside service. The guest does not see Program, and the sound comes with the web page.',
    'Dành cho khách ở bất kỳ đâu, qua dịch vụ bên ngoài. Khách không thấy Program, tiếng đi cùng trang web.',
  ],
  'call.state': ['Guest', 'Khách mời'],
  'call.connected': ['Guest connected', 'Khách đã kết nối'],
  'call.waiting': ['Waiting for the guest', 'Đang chờ khách'],
});
