// Inputs that come live: from the network, from a screen or a window, from another screen's Program.

import { addTexts, t } from '../../shared/i18n.js';
import { $, clampInt, fillSelect, inputChoices, S, setHidden, setText, when } from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';

// What each kind of sender needs: the fields that are shown, and an address as an example.
let TYPES = {
  rtmpl: { fields: ['stTcpRow', 'stKeyRow'] },
  srtl: { fields: ['stUdpRow', 'stPassRow'] },
  srtc: { fields: ['stUrlRow', 'stPassRow', 'stCryptRow'], example: 'srt://192.168.1.20:9000?streamid=read:camera1' },
  rtsp: { fields: ['stUrlRow'], example: 'rtsp://user:password@192.168.1.30:554/stream1' },
  hls: { fields: ['stUrlRow'], example: 'https://example.com/live/index.m3u8' },
  rtmpc: { fields: ['stUrlRow'], example: 'rtmp://server/live/stream' },
  udp: { fields: ['stUrlRow'], example: 'udp://@239.1.1.1:5000' },
  ndi: { fields: ['stNdiRow'], find: findNdi },
  omt: { fields: ['stOmtRow'], find: findOmt },
};
let ownAddress = '';
let missing = {};  // by type: why its sources cannot be looked for

function tcpPort() { return clampInt($('stTcp').value, 1024, 65535, 1935); }
function srtPort() { return clampInt($('stUdp').value, 1024, 65535, 9000); }
function streamKey() { return $('stKey').value.replace(/[^\w.-]/g, ''); }

function drawType() {
  const type = $('stType').value, { fields, example = '' } = TYPES[type];
  for (const row of $('dlgStream').querySelectorAll('[data-row]')) setHidden(row, !fields.includes(row.id));
  $('stUrl').placeholder = example;
  const computer = ownAddress || '<IP>';
  setText($('stHint'), missing[type] ?? t('st.hint.' + type, {
    address: type === 'srtl' ? `srt://${computer}:${srtPort()}` : `rtmp://${computer}:${tcpPort()}/live`,
    key: streamKey() || t('st.anyKey'),
  }));
  setHidden($('stOpen'), type !== 'rtmpl' || Boolean(streamKey()));
}

// --- Sources that say themselves that they are there ---

// Their names; none when they cannot be looked for.
async function findSources(type, button) {
  button.disabled = true;
  delete missing[type];
  const found = await invoke(type + '_sources').catch(error => {
    missing[type] = String(error);
    return [];
  });
  button.disabled = false;
  drawType();
  return found;
}

async function findNdi() {
  const chosen = $('stNdi').value;
  fillSelect($('stNdi'), [['', t('st.searching')]]);
  const found = await findSources('ndi', $('stNdiFind'));
  fillSelect($('stNdi'), found.length ? found.map(name => [name, name]) : [['', t('st.noNdi')]],
             found.includes(chosen) ? chosen : found[0]);
  $('stName').value ||= found[0] ?? '';
}

async function findOmt() {
  const found = await findSources('omt', $('stOmtFind'));
  $('stOmtList').replaceChildren(...found.map(name => new Option(name, name)));
  if (!found.length && !missing.omt) toast(t('st.noOmt'), true);
  $('stOmt').value ||= found[0] ?? '';
  $('stName').value ||= found[0] ?? '';
}

function chooseType() {
  drawType();
  TYPES[$('stType').value].find?.();
}

// The address that stands for what was chosen; empty when nothing was. None after a notice.
function streamAddress() {
  const type = $('stType').value, key = streamKey();
  if (type === 'ndi') return $('stNdi').value ? 'ndi://' + $('stNdi').value : void toast(missing.ndi ?? t('st.noNdi'), true);
  if (type === 'omt') {
    const source = $('stOmt').value.trim().replace(/^omt:\/\//i, '');
    return source ? 'omt://' + source : void toast(missing.omt ?? t('st.noOmt'), true);
  }
  if (type === 'rtmpl') return `rtmp://:${tcpPort()}/live` + (key && '/' + key);
  let address = type === 'srtl' ? 'srt://:' + srtPort() : $('stUrl').value.trim();
  if (!address || !type.startsWith('srt')) return address;
  const add = option => { address += (address.includes('?') ? '&' : '?') + option; };
  const pass = $('stPass').value;
  if (pass && !address.includes('passphrase=')) {
    if ([...pass].length < 10) return void toast(t('st.passShort'));
    add('passphrase=' + encodeURIComponent(pass));
    if (type === 'srtc' && $('stCrypt').value === 'gcm' && !address.includes('cryptomode=')) add('cryptomode=2');
  }
  return address;
}

export async function openStreamDialog() {
  for (const id of ['stUrl', 'stKey', 'stPass', 'stOmt', 'stName']) $(id).value = '';
  fillSelect($('stType'), Object.keys(TYPES).map(type => [type, t('st.' + type)]), 'rtmpl');
  $('stType').onchange = chooseType;
  drawType();
  let closed = openDialog('dlgStream');
  invoke('remote_get').then(({ ip }) => {
    ownAddress = ip;
    drawType();
  }, () => {});
  // What is refused stays there to be mended.
  while (await closed === 'ok' && !await addStream()) closed = openDialog('dlgStream');
  $('stPass').value = '';
}

// Whether it was added; else the operator has been told why not.
async function addStream() {
  const url = streamAddress();
  if (url === undefined) return false;
  return call('add_stream', { url, name: $('stName').value.trim() }).then(() => true, () => false);
}

// --- Screens and windows ---

async function loadScreens() {
  fillSelect($('scrSource'), [['', t('pos.loading')]]);
  const sources = await call('screen_sources').catch(() => []);
  const monitor = sources.find(({ url }) => url.startsWith('desk://monitor/'));  // a Program would soon show itself
  fillSelect($('scrSource'), sources.map(({ url, name }) => [url, name]), monitor?.url);
  nameScreen();
}
// A window that only the desktop knows gets its name from the operator.
let OTHER_WINDOW = 'desk://window/';
function nameScreen() {
  const isOther = $('scrSource').value === OTHER_WINDOW;
  $('scrName').value = isOther ? '' : ($('scrSource').selectedOptions[0]?.textContent ?? '').split(' · ')[0];
  $('scrName').placeholder = isOther ? t('scr.window') : '';
}

async function openScreenDialog() {
  loadScreens();
  if (await openDialog('dlgScreen') !== 'ok' || !$('scrSource').value) return;
  const isOther = $('scrSource').value === OTHER_WINDOW;
  const name = $('scrName').value.trim() || (isOther ? t('scr.window') : '');
  await call('add_stream', { url: $('scrSource').value + (isOther ? name : ''), name });
}

// Some desktops ask their user in a dialog of their own what a program may see. Ours says what to choose there, and takes the
// output's window out of its way. No text: the question is answered.
function desktopAsks({ text, wrong }) {
  if (wrong) return toast(text);
  setText($('desktopAsks'), text);
  if (text) openDialog('dlgDesktopAsks');
  else if ($('dlgDesktopAsks').open) $('dlgDesktopAsks').close();
}

// --- Another screen's Program ---

function addMix() {
  const other = S.active === 0 && S.outputs.length > 1 ? 1 : 0;
  if (S.outputs.length < 2) toast(t('mix.oneScreen'), true);
  return call('add_stream', { url: 'mix:' + other, name: `Mix ${other + 1}` });
}

when('start', () => {
  listen('desktop-asks', desktopAsks);
  for (const id of ['stTcp', 'stUdp', 'stKey']) $(id).oninput = drawType;
  $('stNdi').onchange = () => { $('stName').value = $('stNdi').value; };
  $('stNdiFind').onclick = findNdi;
  $('stOmtFind').onclick = findOmt;
  $('scrSource').onchange = nameScreen;
  $('scrReload').onclick = loadScreens;
});

inputChoices.push(
  { value: 'addStream', text: 'stream', icon: 'monitor', open: () => openStreamDialog() },
  { value: 'addScreen', text: 'screen', icon: 'monitor', open: () => openScreenDialog() },
  { value: 'addMix', text: 'mix', icon: 'layers', open: () => addMix() },
);

addDialog('dlgStream', { title: 'ai2.stream', ok: 'canva.add' }, `
  <div class="body form">
    <label class="field"><span data-i18n="st.type"></span><select id="stType"></select></label>
    <label class="field" id="stTcpRow" data-row><span data-i18n="st.port"></span><input id="stTcp" type="number"
        min="1024" max="65535" value="1935"></label>
    <label class="field" id="stUdpRow" data-row><span data-i18n="st.port"></span><input id="stUdp" type="number"
        min="1024" max="65535" value="9000"></label>
    <label class="field" id="stKeyRow" data-row><span data-i18n="st.key"></span><input id="stKey" type="text"
        spellcheck="false" data-i18n-placeholder="st.anyKey"></label>
    <label class="field" id="stUrlRow" data-row><span data-i18n="canva.url"></span><input id="stUrl" type="text"
        spellcheck="false"></label>
    <div class="field" id="stNdiRow" data-row><span data-i18n="st.source"></span><div class="row"><select id="stNdi"></select>
      <button type="button" id="stNdiFind" data-i18n="st.find"></button></div></div>
    <div class="field" id="stOmtRow" data-row><span data-i18n="st.source"></span><div class="row"><input id="stOmt" type="text"
        list="stOmtList" spellcheck="false" placeholder="STUDIO-PC (Camera 1)"><datalist id="stOmtList"></datalist>
      <button type="button" id="stOmtFind" data-i18n="st.find"></button></div></div>
    <label class="field" id="stPassRow" data-row><span data-i18n="st.pass"></span><input id="stPass" type="password"
        maxlength="79" autocomplete="off"></label>
    <label class="field" id="stCryptRow" data-row><span data-i18n="st.crypt"></span><select id="stCrypt">
      <option value="ctr">AES-CTR</option><option value="gcm">AES-GCM</option></select></label>
    <label class="field"><span data-i18n="field.displayName"></span><input id="stName" type="text"></label>
    <p class="note" id="stHint"></p>
    <p class="note" id="stOpen" data-i18n="st.open"></p>
  </div>
`);

addDialog('dlgScreen', { title: 'ai2.screen', ok: 'canva.add' }, `
  <div class="body form">
    <div class="field"><span data-i18n="scr.source"></span><div class="row"><select id="scrSource"></select>
      <button type="button" id="scrReload" data-i18n-title="scr.reload">⟳</button></div></div>
    <label class="field"><span data-i18n="field.displayName"></span><input id="scrName" type="text"></label>
  </div>
`);

addDialog('dlgDesktopAsks', { title: 'scr.asks', ok: null }, '<div class="body"><p id="desktopAsks"></p></div>');
$('dlgDesktopAsks').querySelector('[data-close]').dataset.i18n = 'common.close';

addTexts({
  'ai2.stream': ['Stream · NDI · IP camera', 'Luồng · NDI · camera IP'],
  'ai2.stream.d': ['From an encoder, a phone, a camera or another studio', 'Từ bộ mã hóa, điện thoại, camera hoặc trường quay khác'],
  'ai2.screen': ['Desktop · window capture', 'Chụp màn hình · cửa sổ'],
  'ai2.screen.d': ['A monitor, a window or another screen, as it is now', 'Một màn hình, cửa sổ hoặc đầu ra khác, đang hiện'],
  'ai2.mix': ['Mix (another screen)', 'Mix (màn khác)'],
  'ai2.mix.d': ["Another screen's Program as an input", 'Program của màn khác làm input'],
  'mix.oneScreen': [
    'Only one screen: add a second screen (+ Screen) to mix its Program in here',
    'Chỉ có một màn: thêm màn thứ hai (+ Màn) để đưa Program của nó vào đây',
  ],
  'scr.source': ['What to show', 'Nguồn'],
  'scr.asks': ['Your desktop has a question', 'Màn hình nền đang hỏi'],
  'scr.window': ['Window', 'Cửa sổ'],
  'scr.reload': ['Look again', 'Tải lại'],
  'st.type': ['Sender', 'Nguồn gửi'],
  'st.rtmpl': ['Encoder or phone sends here (RTMP)', 'Bộ mã hóa hoặc điện thoại gửi tới đây (RTMP)'],
  'st.srtl': ['Encoder or phone sends here (SRT)', 'Bộ mã hóa hoặc điện thoại gửi tới đây (SRT)'],
  'st.srtc': ['Fetch from an SRT sender', 'Lấy từ nguồn SRT'],
  'st.rtsp': ['IP camera (RTSP)', 'Camera IP (RTSP)'],
  'st.hls': ['Web stream (HLS, HTTP)', 'Luồng web (HLS, HTTP)'],
  'st.rtmpc': ['Fetch from an RTMP server', 'Lấy từ máy chủ RTMP'],
  'st.udp': ['Transport stream (UDP, RTP)', 'Luồng truyền tải (UDP, RTP)'],
  'st.ndi': ['Camera or studio in this network (NDI)', 'Camera hoặc trường quay trong mạng này (NDI)'],
  'st.omt': ['Camera or studio in this network (OMT)', 'Camera hoặc trường quay trong mạng này (OMT)'],
  'st.source': ['Source', 'Nguồn'],
  'st.find': ['Find sources', 'Tìm nguồn'],
  'st.searching': ['Searching…', 'Đang tìm…'],
  'st.noNdi': ['(no NDI source found)', '(không tìm thấy nguồn NDI)'],
  'st.noOmt': ['(no OMT source found)', '(không tìm thấy nguồn OMT)'],
  'st.port': ['Port', 'Cổng'],
  'st.key': ['Stream key', 'Khóa luồng'],
  'st.anyKey': ['(any)', '(bất kỳ)'],
  'st.pass': ['Passphrase', 'Mật khẩu'],
  'st.crypt': ['Encryption', 'Mã hóa'],
  'st.passShort': ['The SRT passphrase must be 10 to 79 characters', 'Mật khẩu SRT phải dài từ 10 đến 79 ký tự'],
  'st.open': [
    'Without a key, anyone in the network can send a picture here.',
    'Không có khóa thì ai trong mạng cũng gửi hình tới đây được.',
  ],
  'st.hint.rtmpl': ['On the sender: server {address}, stream key {key}', 'Trên máy gửi: máy chủ {address}, khóa luồng {key}'],
  'st.hint.srtl': ['On the sender: {address}, as caller', 'Trên máy gửi: {address}, ở chế độ caller'],
  'st.hint.srtc': [
    'Zuno calls the sender, which waits as listener.',
    'Zuno gọi tới máy gửi, máy gửi chờ ở chế độ listener.',
  ],
  'st.hint.rtsp': ["The address stands in the camera's manual.", 'Địa chỉ có trong hướng dẫn của camera.'],
  'st.hint.hls': [
    'An address that ends in .m3u8, or a stream that never ends.',
    'Địa chỉ kết thúc bằng .m3u8, hoặc một luồng không kết thúc.',
  ],
  'st.hint.rtmpc': [
    'The address names the server, the application and the stream.',
    'Địa chỉ gồm máy chủ, ứng dụng và luồng.',
  ],
  'st.hint.ndi': [
    'Sources of this network appear by themselves once they send.',
    'Nguồn trong mạng này tự xuất hiện khi đang phát.',
  ],
  'st.hint.omt': [
    'Choose a source of this network, or type its address and port.',
    'Chọn một nguồn trong mạng này, hoặc gõ địa chỉ và cổng của nó.',
  ],
  'st.hint.udp': [
    'With @ and a group address, Zuno joins a multicast.',
    'Với @ và địa chỉ nhóm, Zuno tham gia multicast.',
  ],
});
