// Takes what the program reports into the page's state, and says what happened: the panels draw themselves.

import { happened, S, when } from './core.js';
import { call } from './commands.js';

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
}

function drawOutputs() {
  happened('outputs');
  happened('engine');
}

export function drawAll() {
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
}

function onEngine(payload) {
  applyEngine(payload);
  if (S.ready) happened('engine');
}

export function onOutputs(outputs) {
  applyOutputs(outputs);
  if (S.ready) drawOutputs();
}

function onOutputStatus(status) {
  if (!S.outputs[status.ch]) return;
  S.outputs[status.ch] = status;
  if (status.ch === S.active) S.output = status;
  if (S.ready) drawOutputs();
}

function onShow({ show, path }) {
  S.show = show;
  S.showPath = path;
  if (S.ready) happened('show');
}

when('start', () => {
  listen('engine', onEngine);
  listen('show', onShow);
  listen('outputs', onOutputs);
  listen('output-status', onOutputStatus);
});
