// Where Program is streamed to: three destinations, each with its own service, picture and quality.

import { addTexts, t } from '../../shared/i18n.js';
import { $, clampInt, el, fillSelect, setClass, setDisabled, setHidden, setText, when } from '../common/core.js';
import { addDialog, confirmBox, openDialog } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { reportTiles } from '../common/tile-places.js';
import { fillQuality, fillSources, presetChoices, presetOf, readQuality, takePreset } from './cast-quality.js';
import {
  castDialogs, castInfo, castStatus, longClock, openCast, saveCast, streams, takeCastInfo,
} from './recording.js';

let SERVICES = ['youtube', 'youtube_backup', 'youtube_rtmps', 'facebook', 'twitch', 'tiktok', 'custom', 'srt'];
let SAME = 'same';  // the preset that stands for recording 1's quality
let openStream = 0;
let draft = null;  // the settings as the open dialog has them

function destination() { return draft.streams[openStream]; }
function statusOf(index) { return streams().find(output => output.id === 'stream:' + index); }
function serviceAddress(service) { return castInfo.services.find(({ id }) => id === service)?.url ?? ''; }
function isSrt() { return $('dstService').value === 'srt' || $('dstUrl').value.trim().startsWith('srt://'); }

// A saved key is for its site alone: the program forgets it when the address leads elsewhere (cast_settings.cpp).
function siteOf(typed, service) {
  const address = typed.trim() || serviceAddress(service);
  const host = /^\w+:\/\/(?:[^/?#]*@)?(\[[^\]]*|[^/?#:]*)/.exec(address)?.[1].toLowerCase() ?? '';
  if (/^[\d.]*$|^\[/.test(host)) return host;
  const labels = host.split('.');
  return labels.slice(labels.slice(-2).join('.').length <= 6 ? -3 : -2).join('.');
}
function showSaved() {
  const { url, service } = castInfo.config.streams[openStream], saved = siteOf(url, service);
  const same = !saved || saved === siteOf($('dstUrl').value, $('dstService').value);
  const key = castInfo.keySet[openStream], phrase = castInfo.passSet[openStream];
  $('dstKey').placeholder = t(same && key ? 'cast.saved' : 'cast.keyPh');
  $('dstPass').placeholder = t(same && phrase ? 'cast.saved' : 'cast.passPh');
  setHidden($('dstForgetRow'), !key && !phrase);
}

export function openStreamDlg() {
  draft = structuredClone(castInfo.config);
  fillStream();
  openDialog('dlgCastStream').then(async answer => {
    if (answer !== 'ok') return;
    readStream();
    await saveCast(draft);
  });
}

// --- The tabs and the live line: drawn at every report, without touching what is being typed ---

function drawTabs() {
  const { streams: destinations } = draft, tabs = $('dstTabs');
  while (tabs.children.length < destinations.length) {
    const i = tabs.children.length;
    const open = () => { readStream(); openStream = i; fillStream(); };
    tabs.append(el('button', { role: 'tab', onclick: open }, el('i', { class: 'dot' }), el('span')));
  }
  destinations.forEach(({ name, enabled }, i) => {
    const tab = tabs.children[i], status = statusOf(i);
    setClass(tab, 'on', i === openStream);
    tab.firstChild.style.background = !status
      ? enabled ? '' : 'transparent'
      : status.state === 'live' ? 'var(--pvw)' : 'var(--warn)';
    setText(tab.lastChild, name || t('cast.dst.n', { n: i + 1 }));
  });
}

function drawLive() {
  drawTabs();
  const status = statusOf(openStream);
  setText(
    $('dstLive'),
    !status
      ? ''
      : [
        t('cast.state.' + status.state) + ' ' + longClock(status.secs),
        status.kbps + ' kbps',
        status.dropped && t('cast.dropped', { n: status.dropped }),
        (status.bytes / 1048576).toFixed(1) + ' MB',
      ]
        .filter(Boolean)
        .join(' · '),
  );
  setText($('dstError'), status && status.state !== 'live' ? status.error ?? '' : '');
  setText($('dstStart'), t(status ? 'cast.dst.stop' : 'cast.dst.start'));
  for (const id of ['dstSource', 'dstPreset']) setDisabled($(id), status);
  for (const field of $('dstQuality').querySelectorAll('input, select')) setDisabled(field, status);
  setDisabled($('castAutoRec'), castStatus?.autoRecord);
  showSaved();
  const { fps, audio, recorders: [{ quality }] } = castInfo.config;
  setText($('dstShared'), t('cast.shared', {
    fps,
    audio: t('cast.audio.' + (['system', 'off'].includes(audio) ? audio : 'app')),
    rec: `${quality.height}p · ${(quality.videoKbps / 1000).toFixed(1)} Mbps`,
  }));
}

// --- The fields ---

function fillStream() {
  const stream = destination();
  $('dstOn').checked = stream.enabled;
  $('dstName').value = stream.name;
  fillSelect($('dstService'), SERVICES.map(id => [id, t('cast.service.' + id)]), stream.service);
  if ($('dstService').selectedIndex < 0) $('dstService').value = 'custom';
  $('dstUrl').value = stream.url;
  $('dstKey').value = stream.key;
  $('dstLatency').value = stream.srtLatency;
  $('dstPass').value = stream.passphrase;
  $('dstCrypto').value = stream.srtGcm ? 'gcm' : 'ctr';
  fillSources($('dstSource'), stream.source || draft.recorders[0].source || 'pgm:0');
  fillQuality($('dstQuality'), stream.quality, () => showPreset());
  fillSelect($('dstPreset'), [[SAME, t('cast.preset.same')], ...presetChoices()]);
  showPreset(stream.sameAsRecord);
  $('castAutoRec').checked = draft.autoRecord;
  serviceChanged(false);
  drawLive();
}

function showPreset(same = false) {
  $('dstPreset').value = same ? SAME : presetOf(readQuality($('dstQuality')), draft.fps);
  setHidden($('dstMore'), same);
}

function choosePreset() {
  const id = $('dstPreset').value;
  setHidden($('dstMore'), id === SAME);
  if (id !== SAME && !takePreset($('dstQuality'), id)) $('dstMore').open = true;
}

// Shows what the service needs. When the operator has chosen another one, its usual values are filled in, too.
export function serviceChanged(chosen) {
  const service = $('dstService').value, url = $('dstUrl'), address = serviceAddress(service);
  if (chosen) {
    const others = castInfo.services.some(entry => entry.url && entry.url === url.value.trim());
    if (address) url.value = address;
    else if (service === 'srt') url.value = url.value.trim().startsWith('srt://') ? url.value : 'srt://';
    else if (others || service === 'tiktok') url.value = '';
    if (service === 'tiktok') {
      if (!$('dstSource').value.startsWith('v')) $('dstSource').value = 'vpgm:0:50';
      $('dstPreset').value = 'v720p30';
      choosePreset();
    }
  }
  url.placeholder = address || (service === 'srt' ? 'srt://host:port?streamid=...' : 'rtmp://host/app');
  $('dstHint').textContent = t('cast.hint.' + service);
  showAddressKind();
}

function showAddressKind() {
  const srt = isSrt();
  showSaved();
  setHidden($('dstKeyRow'), srt);
  for (const row of document.querySelectorAll('#dlgCastStream .srt')) setHidden(row, !srt);
}

function readStream() {
  const preset = $('dstPreset').value, stream = destination();
  Object.assign(stream, {
    enabled: $('dstOn').checked,
    name: $('dstName').value.trim(),
    service: $('dstService').value,
    url: $('dstUrl').value.trim(),
    key: $('dstKey').value.trim(),
    passphrase: $('dstPass').value.trim(),
    srtLatency: clampInt($('dstLatency').value, 20, 8000, 200),
    srtGcm: $('dstCrypto').value === 'gcm',
    source: $('dstSource').value,
    sameAsRecord: preset === SAME,
    quality: { ...stream.quality, ...readQuality($('dstQuality')) },
  });
  draft.autoRecord = $('castAutoRec').checked;
}

// --- Buttons ---

// The fields stay as they are: a stream takes seconds to start or end, and the next key may be typed meanwhile.
async function toggleOne() {
  const index = openStream, on = !statusOf(index);
  setDisabled($('dstStart'), true);  // a second START would cut the stream off and begin anew
  try {
    if (on) {
      readStream();
      await saveCast(draft, null, index);
    }
    const status = await call('cast_stream_one', { index, on });
    takeCastInfo({ ...castInfo, status });
  } finally {
    setDisabled($('dstStart'), false);
  }
}

async function forgetSecrets() {
  if (!await confirmBox(t('cast.forget'), t('cast.forgetAsk'), t('cast.forgetOk'))) return;
  $('dstKey').value = $('dstPass').value = '';
  readStream();
  await saveCast(draft, draft.streams.map((_, i) => i === openStream));
}

// --- The part of Program that a vertical stream shows, drawn over the Program tile ---

export function renderVerticalGuide() {
  const sources = castInfo?.config.streams.filter(({ enabled }) => enabled).map(({ source }) => source) ?? [];
  const crop = sources.map(source => /^vpgm:0(?::(\d+))?$/.exec(source)).find(Boolean);
  const place = crop && Math.min(Number(crop[1] ?? 50), 100);
  let guide = $('verticalGuide');
  if (Boolean(crop) !== Boolean(guide)) queueMicrotask(reportTiles);
  $('pgmScreen').parentNode.classList.toggle('guided', Boolean(crop));
  if (!crop) return guide?.remove();
  if (!guide) {
    guide = el('div', { id: 'verticalGuide', class: 'vertical-guide' }, '9:16');
    $('pgmScreen').append(guide);
  }
  guide.style.left = place + '%';
  guide.style.transform = `translateX(-${place}%)`;
}

when('cast', () => {
  if ($('dlgCastStream').open) drawLive();
  else renderVerticalGuide();
});
when('start', () => {
  castDialogs.stream = openStreamDlg;
  $('btnStreamSet').onclick = () => openCast('stream');
  $('dstService').onchange = () => serviceChanged(true);
  $('dstUrl').oninput = showAddressKind;
  $('dstPreset').onchange = choosePreset;
  $('dstStart').onclick = toggleOne;
  $('dstForget').onclick = forgetSecrets;
});

addDialog('dlgCastStream', { title: 'cast.cfg.stream', ok: 'settings.apply' }, `
  <div class="tabs" role="tablist" id="dstTabs"></div>
  <div class="body form">
    <div class="row"><button type="button" id="dstStart"></button><output id="dstLive" class="note grow"></output></div>
    <p id="dstError" class="note bad" role="status"></p>
    <label class="check"><input id="dstOn" type="checkbox"><span data-i18n="cast.dst.on"></span></label>
    <label class="field"><span data-i18n="cast.dst.name"></span><input id="dstName" type="text" maxlength="40"></label>
    <label class="field"><span data-i18n="cast.service"></span><select id="dstService"></select></label>
    <div class="field"><span></span><p id="dstHint" class="note"></p></div>
    <label class="field"><span data-i18n="cast.url"></span><input id="dstUrl" type="text" spellcheck="false"></label>
    <label class="field" id="dstKeyRow"><span data-i18n="cast.key"></span><input id="dstKey" type="password"
        autocomplete="off"></label>
    <label class="field srt"><span data-i18n="cast.pass"></span><input id="dstPass" type="password"
        autocomplete="off" maxlength="79"></label>
    <label class="field srt"><span data-i18n="cast.latency"></span><span class="unit"><input id="dstLatency"
        type="number" min="20" max="8000" step="10">ms</span></label>
    <label class="field srt"><span data-i18n="cast.crypto"></span><select id="dstCrypto"><option
        value="ctr">AES-CTR</option><option value="gcm">AES-GCM</option></select></label>
    <div class="field" id="dstForgetRow"><span></span><button type="button" id="dstForget"
        data-i18n="cast.forget"></button></div>
    <label class="field"><span data-i18n="cast.source"></span><select id="dstSource"></select></label>
    <label class="field"><span data-i18n="cast.preset"></span><select id="dstPreset"></select></label>
    <details id="dstMore"><summary data-i18n="cast.more"></summary>
      <div class="form pairs" id="dstQuality"></div></details>
    <label class="check"><input id="castAutoRec" type="checkbox"><span data-i18n="cast.autoRec"></span></label>
    <p id="dstShared" class="note"></p>
  </div>
`);

addTexts({
  'cast.cfg.stream': ['Streaming settings', 'Cài đặt phát trực tiếp'],
  'cast.dst.n': ['Stream {n}', 'Stream {n}'],
  'cast.dst.start': ['START', 'PHÁT'],
  'cast.dst.stop': ['STOP', 'DỪNG'],
  'cast.dst.on': ['Start this destination with the STREAM button', 'Phát tới đích này khi bấm nút STREAM'],
  'cast.dst.name': ['Name', 'Tên'],
  'cast.service': ['Service', 'Dịch vụ'],
  'cast.service.youtube': ['YouTube', 'YouTube'],
  'cast.service.youtube_backup': ['YouTube, backup server', 'YouTube, máy chủ dự phòng'],
  'cast.service.youtube_rtmps': ['YouTube, encrypted (RTMPS)', 'YouTube, mã hóa (RTMPS)'],
  'cast.service.facebook': ['Facebook Live', 'Facebook Live'],
  'cast.service.twitch': ['Twitch', 'Twitch'],
  'cast.service.tiktok': ['TikTok LIVE', 'TikTok LIVE'],
  'cast.service.custom': ['Other server (RTMP / RTMPS)', 'Máy chủ khác (RTMP / RTMPS)'],
  'cast.service.srt': ['SRT receiver', 'Bên nhận SRT'],
  'cast.hint.youtube': [
    'The stream key stands in YouTube Studio, Go live, Stream. 1080p: 4.5 to 9 Mbps, a key frame every 2 s.',
    'Khóa luồng nằm trong YouTube Studio, mục Phát trực tiếp, Luồng. 1080p: 4,5 đến 9 Mbps, khung chính mỗi 2 giây.',
  ],
  'cast.hint.youtube_backup': [
    'A second way to the same event: use its stream key, beside a destination with the main server.',
    'Đường thứ hai tới cùng sự kiện: dùng cùng khóa luồng, song song với một đích dùng máy chủ chính.',
  ],
  'cast.hint.youtube_rtmps': [
    'As YouTube, but nobody on the way can read along. The stream key is the same.',
    'Như YouTube nhưng được mã hóa trên đường truyền. Khóa luồng giống nhau.',
  ],
  'cast.hint.facebook': [
    'The stream key stands in Live Producer. A key can be used once unless it is made persistent. At most 1080p30.',
    'Khóa luồng nằm trong Live Producer. Khóa chỉ dùng một lần trừ khi chọn khóa cố định. Tối đa 1080p30.',
  ],
  'cast.hint.twitch': [
    'The stream key stands in the Creator Dashboard, Settings, Stream. At most 6 Mbps.',
    'Khóa luồng nằm trong Creator Dashboard, Cài đặt, Luồng. Tối đa 6 Mbps.',
  ],
  'cast.hint.tiktok': [
    'Server address and stream key are shown when you go live with a streaming program; they change every time.',
    'Địa chỉ máy chủ và khóa luồng hiện ra khi bạn chọn phát bằng phần mềm; mỗi lần phát một khác.',
  ],
  'cast.hint.custom': [
    'Address and key come from whoever runs the server. Without a key, the last part of the address is used.',
    'Địa chỉ và khóa do bên quản lý máy chủ cung cấp. Không có khóa thì phần cuối của địa chỉ được dùng làm khóa.',
  ],
  'cast.hint.srt': [
    'The receiver must listen. On a poor network give it more latency: four times the round trip or more.',
    'Bên nhận phải ở chế độ lắng nghe. Mạng kém thì tăng độ trễ: ít nhất bốn lần thời gian khứ hồi.',
  ],
  'cast.url': ['Server', 'Máy chủ'],
  'cast.key': ['Stream key', 'Khóa luồng'],
  'cast.keyPh': ['stream key', 'khóa luồng'],
  'cast.saved': ['saved (type to replace)', 'đã lưu (nhập để thay)'],
  'cast.pass': ['Passphrase', 'Mật khẩu'],
  'cast.passPh': ['10 to 79 characters, empty = not encrypted', '10 đến 79 ký tự, để trống = không mã hóa'],
  'cast.latency': ['Latency', 'Độ trễ'],
  'cast.crypto': ['Encryption', 'Mã hóa'],
  'cast.forget': ['Forget saved key / passphrase', 'Quên khóa / mật khẩu đã lưu'],
  'cast.forgetAsk': [
    'Delete the stream key and passphrase saved for this destination?',
    'Xóa khóa luồng và mật khẩu đã lưu của đích này?',
  ],
  'cast.forgetOk': ['Delete', 'Xóa'],
  'cast.preset.same': ['Same as Recording 1', 'Như Bản ghi 1'],
  'cast.autoRec': ['Record while streaming', 'Ghi hình khi phát trực tiếp'],
  'cast.shared': [
    'Capture {fps} fps · audio: {audio} · Recording 1: {rec} (change in Recording settings).',
    'Thu {fps} fps · âm thanh: {audio} · Bản ghi 1: {rec} (đổi trong Cài đặt ghi hình).',
  ],
});
