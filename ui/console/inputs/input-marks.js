// Marks on the inputs: what is in Preview, on Program and on the overlays, and the page a document stands on.

import { addTexts, t } from '../../shared/i18n.js';
import { positionText } from '../../shared/position.js';
import { chName, el, findCue, isCall, onProgramAnywhere, S, setClass, setText, setTitle, shownSource, when } from '../common/core.js';
import { overlayOf } from '../program/overlays.js';
import { previewPlayer } from '../program/preview-player.js';
import { guestVoice } from '../sound/mixer-state.js';
import { remedyOf } from './input-look.js';
import { tiles, tileSize } from './input-tiles.js';

let markedCues = new Set(), overlayMarks = '';

// Only what was or is marked is touched, and the tiles just built.
export function markCues(built = []) {
  const preview = S.engine?.preview, program = S.engine?.program;
  const onAir = {};
  S.chans.forEach(channel => { if (channel.program) (onAir[channel.program.cue.id] ??= []).push(channel.ch); });
  const busOf = id => program?.cue.id === id ? program : preview?.cue.id === id ? preview : null;
  const marked = new Set([preview?.cue.id, ...Object.keys(onAir)].filter(Boolean));
  for (const id of new Set([...marked, ...markedCues, ...built])) {
    const tile = tiles.get(id);
    if (!tile) continue;
    const bus = busOf(id);
    setClass(tile, 'pvw', preview?.cue.id === id);
    setClass(tile, 'pgm', program?.cue.id === id);
    markOnAir(tile, onAir[id] ?? []);
    drawSubLine(tile, findCue(id), bus);
    const play = tile.querySelector('.tplay');
    if (play)
      setClass(play, 'on', isPlaying(id, bus));
    showCurrentPage(tile, bus);
  }
  markedCues = marked;
  for (const cue of S.show.cues) if (cue.kind === 'PowerPoint') markReady(cue, S.standby.has(cue.source), 'cue.ready.title');
  markGuests();

  const slots = [S.output?.overlays ?? [], S.output?.overlaysPvw ?? []].map(side =>
    Array.from({ length: 8 }, (_, i) => side[i]?.cueId ?? ''),
  );
  const key = JSON.stringify([slots, S.output?.overlays?.map(item => item?.paused)]);
  const changed = key === overlayMarks ? built : tiles.keys();
  overlayMarks = key;
  for (const id of changed) {
    const tile = tiles.get(id);
    const play = tile.querySelector('.tplay');
    if (play) setClass(play, 'on', isPlaying(id, busOf(id)));
    for (const button of tile.querySelectorAll('.tovl')) {
      const slot = Number(button.dataset.slot), on = slots[0][slot], next = slots[1][slot];
      setClass(button, 'pgm', on === id);
      setClass(button, 'pvw', next === id);
      setClass(button, 'used', (on && on !== id) || (next && next !== id));
    }
  }
}

function isPlaying(id, bus) {
  if (bus && bus === S.engine?.program) return bus.info.playing;
  const overlay = overlayOf(id);
  if (overlay) return !overlay.paused;
  return Boolean(bus && previewPlayer() && !previewPlayer().paused);
}

// A presentation that is open already starts at once; a guest who has come can be taken on air.
function markReady(cue, ready, why) {
  const name = tiles.get(cue.id)?.querySelector('.name');
  if (!name || Boolean(name.dataset.ready) === ready) return;
  if (ready) name.dataset.ready = t('cue.ready');
  else delete name.dataset.ready;
  name.title = cue.displayName + (ready ? '\n' + t(why) : '');
}

// On air the name needs the room.
function markGuests() {
  for (const cue of S.show.cues) {
    if (isCall(cue)) markReady(cue, Boolean(guestVoice(cue)?.present) && !onProgramAnywhere(cue.id), 'call.connected');
  }
}

function markOnAir(tile, channels) {
  const box = tile.querySelector('.onair'), many = S.outputs.length > 1;
  const text = many ? channels.map(ch => t('cue.onAirTag', { n: ch + 1 })).join(' ') : '';
  if (box.textContent === text.replaceAll(' ', '')) return;
  box.replaceChildren(...text ? text.split(' ').map(tag => el('b', {}, tag)) : []);
  box.title = text ? t('cue.onAir.title', { list: channels.map(chName).join(', ') }) : '';
}

function prerenderText(cue) {
  const entry = cue.kind === 'Pdf' && S.prerender.find(item => item.path === cue.source);
  if (!entry?.total) return '';
  if (entry.done >= entry.total) return cue.issues?.length ? '' : t('cue.prReady', { n: entry.pages || entry.total });
  return t('cue.prProgress', { done: entry.done, total: entry.total });
}

function drawSubLine(tile, cue, bus) {
  if (!cue) return;
  const position = bus && ['PowerPoint', 'Pdf'].includes(cue.kind) ? positionText(bus) : '';
  const remarks = position && cue.health === 'Ok' ? [] : cue.issues ?? [];
  const replaced = S.chans.some(({ program }) => program?.replaced && program.cue.id === cue.id);
  const notes = [replaced && t('cue.replaced'), position || prerenderText(cue), ...remarks].filter(Boolean);
  const source =
    tileSize() === 'list' ? shownSource(cue.list ? t('ls.count', { n: cue.list.files.length }) : cue.source) : '';
  const line = tile.querySelector('.sub');
  setText(line, notes.map(remedyOf).join(' · ') || source);
  setTitle(line, notes.join(' · ') || source);
}

// A document on a bus shows the page it stands on.
function showCurrentPage(tile, bus) {
  const picture = tile.querySelector('.picture > img');
  if (!picture) return;
  picture.first ??= picture.src;
  const page = bus?.info.thumbnails?.[bus.info.itemIndex - 1];
  const wanted = page ? fileAddress(page) : picture.first;
  if (picture.src !== wanted) picture.src = wanted;
}

function onPrerender(entries) {
  S.prerender = Array.isArray(entries) ? entries : entries?.items ?? [];
  for (const cue of S.show.cues) {
    if (cue.kind !== 'Pdf') continue;
    const bus = [S.engine?.program, S.engine?.preview].find(entry => entry?.cue.id === cue.id);
    const tile = tiles.get(cue.id);
    if (tile) drawSubLine(tile, cue, bus);
  }
}

when('start', () => listen('prerender', onPrerender));
when('engine', markCues);
when('mixer', markGuests);

addTexts({
  'cue.ready': ['READY', 'SẴN SÀNG'],
  'cue.ready.title': ['Open in the background: it starts at once', 'Đã mở sẵn: chiếu được ngay'],
  'cue.onAirTag': ['S{n}', 'M{n}'],
  'cue.onAir.title': ['On air on {list}', 'Đang phát trên {list}'],
  'cue.replaced': ['Replaced: TAKE it again', 'Đã thay: hãy TAKE lại'],
  'cue.prReady': ['ready, {n} pages', 'sẵn sàng, {n} trang'],
  'cue.prProgress': ['pre-rendering {done}/{total}', 'đang dựng trước {done}/{total}'],
});
