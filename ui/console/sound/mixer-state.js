// The mixer's state, and the commands that change it.

import { happened, isCall } from '../common/core.js';
import { call } from '../common/commands.js';

export let mixState = null;
export function setMixState(state) { mixState = state; }

// Where the guest of a call is heard.
export function guestVoice(cue) {
  return isCall(cue) && mixState?.inputs.find(input => cue.source.startsWith(input.deviceId + ':'));
}

// Every command answers with the whole state. What was asked for before the last change is older than that change, and
// would make a fader jump back.
let asked = 0, lastChange = 0;
export async function mixer(name, args = {}) {
  const number = ++asked;
  lastChange = number;
  takeState(await call(name, args), number);
  return mixState;
}

function takeState(state, number) {
  if (number < lastChange) return;
  lastChange = number;
  mixState = state;
  happened('mixer');
}

export async function readMixer() {
  const number = ++asked;
  const state = await invoke('mixer_get').catch(() => null);
  if (state) takeState(state, number);
}
