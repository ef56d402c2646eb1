// What the operator does with an input: click, keys, buttons of its tile, dragging.

import { addTexts, t } from '../../shared/i18n.js';
import { $, debounce, findCue, LS, S, setTitle, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { call, cmd } from '../common/commands.js';
import { overlayOf, overlayTip, toggleOverlay } from '../program/overlays.js';
import { togglePreviewPlayer } from '../program/takes.js';
import { TRANSITIONS } from '../program/transitions.js';
import { quickCut, removeCue, selectPreview, updateCue } from './input-commands.js';
import { editCue } from './input-editor.js';
import { openCueMenu } from './input-menu.js';
import { fitRows } from './input-rows.js';
import { automaticSize } from './input-tiles.js';
import { renderCues } from './inputs.js';
import { applyView } from './slides.js';

function clickCue(cue) {
  const action = cue.opts?.click;
  if (action === 'none') return;
  if (action === 'cut') quickCut(cue.id, 'Cut');
  else if (action === 'fade') quickCut(cue.id, 'Fade');
  else selectPreview(cue.id);
}

function playCue(cue) {
  if (S.engine?.program?.cue.id === cue.id) cmd('command', { cmd: 'PlayPause' });
  else if (overlayOf(cue.id)) call('overlay_play', { ch: S.active, id: cue.id, on: Boolean(overlayOf(cue.id).paused) });
  else if (S.engine?.preview?.cue.id === cue.id) togglePreviewPlayer();
  else toast(t('tile.play.notLive'), true);
}

function tileButton(button, cue, second) {
  const is = name => button.classList.contains(name);
  if (is('tovl')) return toggleOverlay(Number(button.dataset.slot), second, cue.id);
  if (second) return openCueMenu(cue, S.show.cues.indexOf(cue), ...menuPlace(button));
  if (is('tgo')) return quickCut(cue.id, cue.opts?.go || null);
  if (is('tcut')) return quickCut(cue.id, 'Cut');
  if (is('tplay')) return playCue(cue);
  if (is('tloop')) return updateCue(cue.id, { loopVideo: !cue.loopVideo });
  if (is('taudio')) return updateCue(cue.id, { muted: !cue.muted });
  if (is('tview')) return call('input_view_open', { id: cue.id });
  if (is('tset')) return editCue(cue);
  if (is('tdel')) return removeCue(cue);
}

// What GO does: its own transition, the input's, or the screen's.
function goTransition(cue) {
  const code = cue.opts?.go || cue.transition || S.output?.settings.transition || 'Cut';
  return TRANSITIONS.find(([known]) => known === code)?.[1] ?? code;
}

function menuPlace(node) {
  const box = node.getBoundingClientRect();
  return [box.left, box.bottom];
}

when('start', () => {
  const root = $('cueList');
  const cueAt = event => {
    const tile = event.target.closest?.('.tile[data-id]');
    return tile ? { tile, cue: findCue(tile.dataset.id), button: event.target.closest('button') } : {};
  };
  root.addEventListener('click', event => {
    const { cue, button } = cueAt(event);
    if (cue) button ? tileButton(button, cue, false) : clickCue(cue);
  });
  root.addEventListener('dblclick', event => {
    const { cue, button } = cueAt(event);
    if (cue && !button) editCue(cue);
  });
  root.addEventListener('contextmenu', event => {
    const { tile, cue, button } = cueAt(event);
    if (!cue) return;
    event.preventDefault();
    if (button) return tileButton(button, cue, true);
    const place =
      event.clientX || event.clientY ? [event.clientX, event.clientY] : menuPlace(tile.querySelector('.name'));
    openCueMenu(cue, S.show.cues.indexOf(cue), ...place);
  });
  root.addEventListener('mouseover', event => {
    const go = event.target.closest?.('.tgo');
    if (go) setTitle(go, t('tile.go.title', { name: goTransition(cueAt(event).cue) }));
    const button = event.target.closest?.('.tovl');
    if (button)
      setTitle(
        button,
        t('tile.ovl.title', { n: Number(button.dataset.slot) + 1 }) +
          overlayTip(Number(button.dataset.slot)).replace(/^[^\n]*/, ''),
      );
  });

  // One stop for the tabulator; the arrows go from tile to tile.
  root.addEventListener('keydown', event => {
    const tile = event.target;
    if (!tile.classList.contains('tile') || !tile.dataset.id) return;
    if (event.key === 'Enter' || event.key === ' ') return clickCue(findCue(tile.dataset.id));
    if (event.key === 'Delete') return removeCue(findCue(tile.dataset.id));
    if (event.key === 'F2') return editCue(findCue(tile.dataset.id));
    const all = [...root.querySelectorAll('.tile[data-id]:not([hidden])')], at = all.indexOf(tile);
    const columns = getComputedStyle(root).gridTemplateColumns.split(' ').length;
    const across = root.classList.contains('list') ? 1 : columns;
    const step = {
      ArrowLeft: -1,
      ArrowRight: 1,
      ArrowUp: -across,
      ArrowDown: across,
      Home: -at,
      End: all.length - 1 - at,
    }[event.key];
    const next = all[at + step];
    if (!next) return;
    event.preventDefault();
    tile.tabIndex = -1;
    next.tabIndex = 0;
    next.focus();
  });

  let dragged = null;
  const mark = tile => {
    for (const old of root.querySelectorAll('.drag-over')) if (old !== tile) old.classList.remove('drag-over');
    tile?.classList.add('drag-over');
  };
  root.addEventListener('dragstart', event => {
    dragged = event.target.dataset?.id ?? null;
    if (dragged) event.dataTransfer.setData('text/cue', dragged);
  });
  root.addEventListener('dragover', event => {
    const { tile } = cueAt(event);
    if (!dragged || !tile || tile.dataset.id === dragged) return mark(null);
    event.preventDefault();
    mark(tile);
  });
  root.addEventListener('drop', event => {
    const { tile } = cueAt(event);
    if (!dragged || !tile || tile.dataset.id === dragged) return;
    event.preventDefault();
    call('move_cue', { id: dragged, to: S.show.cues.findIndex(cue => cue.id === tile.dataset.id) });
  });
  root.addEventListener('dragend', () => { dragged = null; mark(null); });

  for (const button of $('tileSize').children) {
    button.onclick = () => {
      LS.set('tileSize', button.dataset.size);
      renderCues();
      applyView();
    };
  }
  let drawnSize = automaticSize();
  const around = new ResizeObserver(debounce(200, () => {
    fitRows();
    if (LS.get('tileSize', 'auto') !== 'auto' || drawnSize === automaticSize(true)) return;
    drawnSize = automaticSize();
    renderCues();
    applyView();
  }));
  for (const part of ['.page', '.bottom', '#multiview', '#cueList']) around.observe(document.querySelector(part));
});

addTexts({
  'tile.ovl.title': [
    'Overlay {n} on Program (right-click: on Preview)',
    'Lớp phủ {n} lên Program (chuột phải: lên Preview)',
  ],
  'tile.go.title': ['To Program with {name}', 'Lên Program với {name}'],
  'tile.play.notLive': ['Put the video on Preview or Program first', 'Hãy đưa video lên Preview hoặc Program trước'],
});
