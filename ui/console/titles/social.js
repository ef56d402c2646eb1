// Comments from live chats, newest first: a click puts one on air. The panel stands beside the show's controls, which go
// on working while it is open.

import { addTexts, t } from '../../shared/i18n.js';
import { $, el, fillSelect, findCue, S, setClass, setHidden, setText, when } from '../common/core.js';
import { openBeside } from '../common/dialogs.js';
import { call } from '../common/commands.js';

let KEPT = 300, SHOWN = 150;
let comments = [];  // oldest first
let onAir = null;   // id of the comment that was put on air last
let reports = 0;    // of the status
let late = null;    // what has come since the pointer is over the list: it would push away what is about to be clicked

function commentItem(comment) {
  const { id, source, author, text } = comment;
  return el('li', {}, el('button', { class: id === onAir ? 'so-item on' : 'so-item', 'data-comment': id, onclick: () => showComment(comment) },
    el('b', {}, author), el('small', {}, source), el('span', {}, text)));
}

function drawComments() {
  $('soList').replaceChildren(...comments.slice(-SHOWN).reverse().map(commentItem));
  setHidden($('soEmpty'), comments.length);
  if (late) late = [];
  setText($('soLate'), '');
}

function listComment(comment) {
  $('soList').prepend(commentItem(comment));
  if ($('soList').children.length > SHOWN) $('soList').lastChild.remove();
}

function listLate() {
  late?.forEach(listComment);
  late = null;
  setText($('soLate'), '');
}

function addComment(comment) {
  if (comments.some(({ id }) => id === comment.id)) return;
  comments.push(comment);
  if (comments.length > KEPT) comments.shift();
  if (!$('dlgSocial').open) return;
  setHidden($('soEmpty'), true);
  if (!late || !$('soList').firstChild) return listComment(comment);
  late.push(comment);
  setText($('soLate'), '+' + late.length);
}

function drawStatus(status) {
  setText($('soStatus'), status.map(([, text]) => text).join(' · ') || t('so.notConnected'));
}

function markOnAir(id) {
  onAir = id;
  for (const item of $('soList').querySelectorAll('.so-item')) setClass(item, 'on', Number(item.dataset.comment) === id);
}

async function showComment({ id }) {
  await call('social_show', { id, slot: Number($('soSlot').value) });
  markOnAir(id);
}

async function hideComment() {
  await call('social_show', { id: null, slot: Number($('soSlot').value) });
}

async function loadChat() {
  const before = reports;
  const chat = await call('social_get');
  // What has come while the answer was on its way is newer.
  const newest = chat.comments.at(-1)?.id ?? 0;
  comments = [...chat.comments, ...comments.filter(({ id }) => id > newest)];
  drawComments();
  if (reports === before) drawStatus(chat.status);
  setHidden($('soKeySaved'), !chat.hasKey);
  setHidden($('soForget'), !chat.hasKey);
  return chat;
}

// A second call closes the panel.
export async function openSocial() {
  const panel = $('dlgSocial');
  if (panel.open) return panel.close();
  const { cfg } = await loadChat();
  $('soTwitch').value = cfg.twitch;
  $('soYoutube').value = cfg.youtube;
  $('soKey').value = '';
  $('soSources').open = !cfg.twitch && !cfg.youtube;
  openBeside(panel);
}

async function connect({ clearKey = false, stays = false } = {}) {
  const cfg = { twitch: $('soTwitch').value.trim(), youtube: $('soYoutube').value.trim(), youtubeKey: clearKey ? '' : $('soKey').value };
  await call('social_set', { cfg, clearKey });
  $('soKey').value = '';
  if (!clearKey && !stays) $('soSources').open = false;
  await loadChat();
}

document.querySelector('#castInfo').insertAdjacentHTML('beforebegin', `
  <button id="btnSocial" data-i18n-title="so.title">SOCIAL</button>`);
document.querySelector('.bottom').insertAdjacentHTML('beforeend', `
  <dialog id="dlgSocial" class="beside">
    <header><b data-i18n="so.title"></b><span id="soLate" class="dim"></span><span class="grow"></span>
      <label><span data-i18n="so.slot"></span> <select id="soSlot"></select></label>
      <button id="soHide" class="mini" data-i18n="so.hide"></button>
      <button id="soClose" class="mini square" data-icon="close" data-i18n-title="common.close"></button></header>
    <p id="soStatus" class="note" role="status"></p>
    <p id="soEmpty" class="note" data-i18n="so.empty"></p>
    <ol id="soList"></ol>
    <details id="soSources"><summary data-i18n="so.sources"></summary><div class="form">
      <label class="field"><span data-i18n="so.twitch"></span><input id="soTwitch" type="text" spellcheck="false"></label>
      <label class="field"><span data-i18n="so.youtube"></span><input id="soYoutube" type="text" spellcheck="false"></label>
      <label class="field"><span data-i18n="so.key"></span><input id="soKey" type="password" autocomplete="off"></label>
      <p id="soKeySaved" class="note" data-i18n="so.keySaved"></p>
      <div class="toolbar"><button id="soConnect" class="accent" data-i18n="so.connect"></button>
        <button id="soForget" data-i18n="so.forget"></button></div>
    </div></details>
  </dialog>
`);

when('start', () => {
  fillSelect($('soSlot'), [1, 2, 3, 4, 5, 6, 7, 8].map(n => [n, n]), 1);
  $('btnSocial').onclick = openSocial;
  $('soClose').onclick = () => $('dlgSocial').close();
  $('soHide').onclick = hideComment;
  $('soList').onmouseenter = () => { late = []; };
  $('soList').onmouseleave = listLate;
  $('soConnect').onclick = () => connect();
  $('soForget').onclick = () => connect({ clearKey: true });
  // A field that folded away would hand what is typed next to the show.
  $('soSources').addEventListener('keydown', event => {
    if (event.key === 'Enter' && event.target.matches('input')) connect({ stays: true });
  });
  listen('social', addComment);
  listen('social-status', status => {
    reports++;
    drawStatus(status);
  });
});

// It may have left by its tile, by a key or from another panel.
when('outputs', () => {
  const isComment = item => findCue(item?.cueId)?.title?.social;
  if (onAir !== null && !S.outputs.some(({ overlays }) => overlays.some(isComment))) markOnAir(null);
});

addTexts({
  'so.title': ['Live comments', 'Bình luận trực tiếp'],
  'so.slot': ['Overlay', 'Lớp phủ'],
  'so.hide': ['Hide', 'Ẩn'],
  'so.empty': ['No comment yet.', 'Chưa có bình luận.'],
  'so.notConnected': ['Not connected', 'Chưa kết nối'],
  'so.sources': ['Sources', 'Nguồn'],
  'so.twitch': ['Twitch channel', 'Kênh Twitch'],
  'so.youtube': ['YouTube live video', 'Video YouTube trực tiếp'],
  'so.key': ['YouTube API key', 'Khóa API YouTube'],
  'so.keySaved': ['API key saved (encrypted) - leave empty to keep it', 'Đã lưu khóa API (mã hóa) - để trống để giữ nguyên'],
  'so.connect': ['Connect', 'Kết nối'],
  'so.forget': ['Remove key', 'Xóa khóa'],
});
