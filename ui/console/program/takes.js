// What the console does around a take, whoever sends it: a button, a key, a click on an input, the T-bar.

import { addTexts } from '../../shared/i18n.js';
import { $, S, setHidden, when } from '../common/core.js';
import { beforeCall, call } from '../common/commands.js';
import { isAtEnd, previewPlayer } from './preview-player.js';
import { animateTimes } from './video-times.js';

// Window label of a screen -> the input that was asked into its Preview, until the engine shows it there.
let chosen = new Map();
let labelOf = ch => S.outputs[ch]?.label;

function forgetShown() {
  for (const { ch, preview } of S.chans) if (preview?.cue.id === chosen.get(labelOf(ch))) chosen.delete(labelOf(ch));
}

beforeCall((name, args) => {
  if (name === 'select_preview') {
    chosen.set(labelOf(args.ch), args.id);
    forgetShown();
  }
  if (name !== 'command' || args.cmd !== 'Take') return;
  if (args.ch === S.active) {
    if (!args.cueId) bringPosition(args.ch);
    awaitOnAir();
  }
  chosen.delete(labelOf(args.ch));
});

// Program starts where the operator left the Preview player: the seek goes first. Its answer is not waited for, or what
// the operator does next would overtake the take.
function bringPosition(ch) {
  // The player may still show the input before the one just chosen.
  const player = chosen.has(labelOf(ch)) ? null : previewPlayer();
  if (!player) return;
  const { cue } = S.engine.preview, isOver = player.duration > 0 && isAtEnd(player, cue);
  const t = isOver || cue.opts?.restart ? cue.markIn || 0 : player.currentTime;  // from its end it would stand still on air
  call('video_ctl', { ch, program: false, op: { op: 'seek', t }, cue: null }).catch(() => {});
}

// Keys of controllers take without this page: the program knows already where the film stands.
export function pausePreviewPlayer() {
  previewPlayer()?.pause();
  bringPosition(S.active);
  animateTimes();
}

export function togglePreviewPlayer() {
  const player = previewPlayer();
  if (!player) return;
  if (!player.paused) return pausePreviewPlayer();
  player.play().catch(() => {});
  animateTimes();
}

// Tells whoever pressed CUT that it was heard: a slide show can take seconds to start.
let awaitTimer = 0;
function awaitOnAir() {
  clearTimeout(awaitTimer);
  awaitTimer = setTimeout(() => setHidden($('chipPending'), !S.engine?.coming), 700);
}

when('engine', () => {
  forgetShown();
  if (!S.engine?.coming) setHidden($('chipPending'), true);
});

addTexts({
  'chip.pending': ['Getting the picture ready…', 'Đang chuẩn bị hình…'],
});
