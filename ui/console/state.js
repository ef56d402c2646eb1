// Takes what the program reports into the page's state, and says what must be drawn anew.

import { happened, S, when } from './core.js';
import { call } from './commands.js';
import { drawBuses, drawPreview } from './buses.js';
import { markCues, pollThumbs } from './input-marks.js';
import { renderCues } from './inputs.js';
import { drawOverlayGrid, drawPreviewOverlays } from './overlays.js';
import { wakeProgramPicture } from './program-picture.js';
import { checkNewMonitor, drawChip, drawFullscreen, renderMultiview } from './screens.js';
import { drawTransitions } from './transitions.js';

function applyEngine(payload) {
  S.chans = payload.channels ?? [];
  S.pending = payload.pending ?? 0;
  S.preparing = Boolean(payload.preparing);
  S.standby = new Set(payload.standby);
  selectSnapshot();
}

function selectSnapshot() {
  const channel = S.chans.find(entry => entry.ch === S.active);
  S.engine = channel ? { ...channel, pending: S.pending, preparing: S.preparing } : null;
}

export function applyOutputs(outputs) {
  S.outputs = outputs ?? [];
  if (S.active >= S.outputs.length) S.active = Math.max(0, S.outputs.length - 1);
  S.output = S.outputs[S.active] ?? null;
  selectSnapshot();
  checkNewMonitor();
}

function drawEngine() {
  drawBuses();
  drawTransitions();
  drawFullscreen();
  renderMultiview();
  markCues();
  happened('engine');
}

function drawOutputs() {
  drawChip();
  drawOverlayGrid();
  drawPreviewOverlays();
  happened('outputs');
  drawEngine();
}

export function drawAll() {
  renderCues();
  happened('show');
  drawOutputs();
  happened('language');
}

export function selectChannel(ch) {
  if (ch < 0 || ch >= S.outputs.length || ch === S.active) return;
  S.active = ch;
  S.output = S.outputs[ch];
  selectSnapshot();
  call('set_active_channel', { ch });
  drawOutputs();
  wakeProgramPicture();
}

function onEngine(payload) {
  applyEngine(payload);
  if (!S.ready) return;
  drawEngine();
  wakeProgramPicture();
}

export function onOutputs(outputs) {
  applyOutputs(outputs);
  if (!S.ready) return;
  drawOutputs();
  wakeProgramPicture();
}

function onOutputStatus(status) {
  if (!S.outputs[status.ch]) return;
  S.outputs[status.ch] = status;
  if (status.ch === S.active) S.output = status;
  if (!S.ready) return;
  checkNewMonitor();
  drawOutputs();
  wakeProgramPicture();
}

function onShow({ show, path }) {
  S.show = show;
  S.showPath = path;
  if (!S.ready) return;
  renderCues();
  drawPreview();
  pollThumbs();
  happened('show');
}

when('start', () => {
  listen('engine', onEngine);
  listen('show', onShow);
  listen('outputs', onOutputs);
  listen('output-status', onOutputStatus);
});
