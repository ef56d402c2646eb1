// The playlist: inputs that go on air one after the other, by themselves.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, clampInt, debounce, el, findCue, onProgramAnywhere, redraw, S, setClass, setText, setTitle, when } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { isAudioFile } from '../inputs/input-look.js';
import { isTitle } from '../titles/titles.js';

let TRANSITIONS = ['Cut', 'Fade', 'Wipe', 'WipeDown', 'Slide', 'SlideUp', 'Zoom', 'Fly', 'CrossZoom', 'Cube', 'Merge',
  'Stinger1', 'Stinger2'];
let playlist = { items: [], looped: false };  // the copy that the dialog edits
S.playlist = { running: false, index: 0, count: 0, remaining: 0 };  // scripts are told, too

// Their answers may be older than an event that has come meanwhile; each change is told by one.
const save = () => call('playlist_set', { playlist });
let saveSoon = debounce(250, save);

const run = (cmd, index = null) => call('playlist_cmd', { cmd, index });
async function start(index) {
  await save();
  await run('start', index);
}

// While something else than its entry is on air, the playlist is easily forgotten: the button says when it takes over.
let coming = null;  // index of the entry that is being loaded

function drawButton() {
  const { running, index, count, remaining, left = 0 } = S.playlist, cue = findCue(S.show.playlist?.items[index]?.cue);
  const isOnAir = running && cue && onProgramAnywhere(cue.id);
  if (isOnAir) coming = null;
  const away = running && cue && !isOnAir && coming !== index, seconds = remaining >= 0 ? remaining : left;
  const place = running ? ` ${index + 1}/${count}` : '', rest = away && seconds > 0 ? ` · ${Math.ceil(seconds)} s` : '';
  setText($('btnPlaylist'), 'PLAYLIST' + place + rest);
  setClass($('btnPlaylist'), 'on', running && !away);
  setClass($('btnPlaylist'), 'warn', away);
  setTitle($('btnPlaylist'), t(away ? 'pl.btn.away' : 'pl.btn.title'));
}
when('engine', drawButton);

function takeStatus(news) {
  if (news.running && (!S.playlist.running || news.index !== S.playlist.index)) coming = news.index;
  S.playlist = news;
  const { running, index, count, remaining } = news;
  drawButton();
  const rest = remaining < 0 ? t('pl.untilEnd') : t('pl.seconds', { n: Math.ceil(remaining) });
  setText($('plStatus'), running ? t('pl.playing', { i: index + 1, n: count, rest }) : t('pl.stopped'));
  [...$('plItems').children].forEach((row, i) => setClass(row, 'on', running && i === index));
}

function newItem(cue) {
  return { cue: cue.id, duration: cue.kind === 'Video' || cue.list ? 0 : 10, transition: 'Fade' };
}

function addItems(cues) {
  playlist.items.push(...cues.map(newItem));
  drawItems();
  saveSoon();
}

// A stored transition may be the name of any function: it is offered as it is.
function transitionChoice(item) {
  const names = TRANSITIONS.includes(item.transition || 'Fade') ? TRANSITIONS : [...TRANSITIONS, item.transition];
  const select = el('select', { title: t('pl.transition') }, ...names.map(name => el('option', {}, name)));
  select.value = item.transition || 'Fade';
  select.onchange = () => {
    item.transition = select.value;
    saveSoon();
  };
  return select;
}

function drawItems(moved = 0) {
  const { items } = playlist;
  const change = act => {
    act();
    saveSoon();
  };
  const move = (from, to) => change(() => {
    [items[from], items[to]] = [items[to], items[from]];
    drawItems((to - from) * 5);
  });
  redraw($('plItems'), items.map((item, i) => {
    const cue = findCue(item.cue), name = cue?.displayName ?? t('pl.removed');
    const time = el('input', { type: 'number', min: 0, max: 86400, value: item.duration, title: t('pl.time') });
    time.onchange = () => change(() => { time.value = item.duration = clampInt(time.value, 0, 86400, item.duration); });
    const row = el(
      'li',
      { class: cue ? '' : 'gone' },
      el('span', { title: name }, `${i + 1}. ${name}`),
      time,
      transitionChoice(item),
      el('button', { title: t('ml.up'), disabled: i === 0, onclick: () => move(i, i - 1) }, icon('up')),
      el('button', { title: t('ml.down'), disabled: i === items.length - 1, onclick: () => move(i, i + 1) }, icon('down')),
      el('button', { title: t('ml.remove'), onclick: () => change(() => {
        items.splice(i, 1);
        drawItems();
      }) }, icon('close')),
    );
    row.ondblclick = event => { if (event.target === row || event.target.tagName === 'SPAN') start(i); };
    return row;
  }), moved);
  if (!items.length) $('plItems').append(el('li', { class: 'empty' }, t('pl.empty')));
  takeStatus(S.playlist);
}

export function openPlaylist() {
  playlist = structuredClone({ items: [], looped: false, ...S.show.playlist });
  $('plLoop').checked = playlist.looped;
  drawItems();
  return openDialog('dlgPlaylist');
}

$('castInfo').insertAdjacentHTML('beforebegin', `
  <button id="btnPlaylist" class="mini" data-i18n-title="pl.btn.title">PLAYLIST</button>`);

addDialog('dlgPlaylist', { title: 'pl.title', ok: null }, `
  <div class="body form">
    <div class="toolbar"><button type="button" id="plAdd" data-icon="plus" data-i18n="pl.add"
        data-i18n-title="pl.add.title"></button>
      <button type="button" id="plAddAll" data-i18n="pl.addAll"></button><span class="grow"></span>
      <div class="checks"><label><input id="plLoop" type="checkbox"><span data-i18n="pl.loop"></span></label></div></div>
    <ol id="plItems" class="file-rows playlist-rows"></ol>
    <p class="note" data-i18n="pl.note"></p>
    <div class="toolbar"><button type="button" id="plStart" data-i18n="pl.start"></button>
      <button type="button" id="plPrev" data-i18n-title="pl.prev">⏮</button>
      <button type="button" id="plStop" data-i18n-title="pl.stop">■</button>
      <button type="button" id="plNext" data-i18n-title="pl.next">⏭</button>
      <span class="grow"></span><span id="plStatus" class="dim"></span></div>
  </div>
`);

$('dlgPlaylist').querySelector('[data-close]').dataset.i18n = 'common.close';  // every change is kept at once

when('start', () => {
  $('btnPlaylist').onclick = openPlaylist;
  $('plAdd').onclick = () => addItems([S.engine?.preview?.cue ?? S.show.cues[0]].filter(Boolean));
  // Titles and music go with what plays: alone they would take the picture off the screen.
  $('plAddAll').onclick = () => addItems(S.show.cues.filter(cue => !isTitle(cue) && !isAudioFile(cue)));
  $('plLoop').onchange = () => {
    playlist.looped = $('plLoop').checked;
    saveSoon();
  };
  $('plStart').onclick = () => start(0);
  for (const [id, cmd] of [['plPrev', 'prev'], ['plStop', 'stop'], ['plNext', 'next']]) $(id).onclick = () => run(cmd);
  listen('playlist', takeStatus);
});

addTexts({
  'pl.btn.title': ['Inputs that go on air by themselves', 'Các input tự lên hình lần lượt'],
  'pl.btn.away': [
    'Something else is on air. The playlist goes on after this time; StopPlayList, which can have a key, ends it.',
    'Đang phát nội dung khác. Danh sách phát sẽ tiếp tục sau thời gian này; StopPlayList (có thể gán phím) sẽ dừng nó.',
  ],
  'pl.title': ['Playlist', 'Danh sách phát'],
  'pl.add': ['Input', 'Input'],
  'pl.add.title': ['Add the input that stands in Preview', 'Thêm input đang ở Preview'],
  'pl.addAll': ['All with a picture', 'Tất cả có hình'],
  'pl.loop': ['Repeat', 'Lặp lại'],
  'pl.time': ['Seconds on air; 0: until its end', 'Số giây trên hình; 0: đến hết'],
  'pl.transition': ['How it comes on air', 'Cách lên hình'],
  'pl.removed': ['(input removed)', '(input đã xoá)'],
  'pl.empty': [
    'Add the inputs that should play one after the other: + Input takes the one in Preview.',
    'Thêm các input cần phát lần lượt: + Input lấy input đang ở Preview.',
  ],
  'pl.note': [
    '0 seconds: films and lists play to their end, other inputs stay 10 s. Double-click an entry to start there. You can go on preparing other inputs while it plays.',
    '0 giây: video và danh sách phát đến hết, input khác giữ 10 giây. Nhấp đúp một mục để bắt đầu từ đó. Trong khi phát bạn vẫn chuẩn bị được input khác.',
  ],
  'pl.start': ['▶ Start', '▶ Bắt đầu'],
  'pl.prev': ['Previous entry', 'Mục trước'],
  'pl.stop': ['Stop; what is on air stays', 'Dừng; hình đang phát giữ nguyên'],
  'pl.next': ['Next entry', 'Mục sau'],
  'pl.playing': ['Playing {i}/{n} · {rest}', 'Đang phát {i}/{n} · {rest}'],
  'pl.untilEnd': ['until the end', 'đến hết'],
  'pl.seconds': ['{n} s', '{n} giây'],
  'pl.stopped': ['Stopped', 'Đã dừng'],
});
