// Commands to the program, with what the console must do around them.

import { S, when } from './core.js';
import { toast } from './dialogs.js';
import { awaitOnAir, previewPlayer } from './buses.js';

export function errorText(error) { return typeof error === 'string' ? error : error?.message ?? String(error); }

let chosen = null;  // the input that was asked into Preview, until the engine shows it there
when('engine', () => { if (S.engine?.preview?.cue.id === chosen) chosen = null; });

// Calls a command; a failure is shown to the operator and handed on, marked as shown.
export async function call(name, args = {}) {
  if (name === 'select_preview') chosen = S.engine?.preview?.cue.id === args.id ? null : args.id;
  if (name === 'command' && args.cmd === 'Take') {
    awaitOnAir(args.cueId ?? chosen ?? S.engine?.preview?.cue.id);
    chosen = null;
  }
  try {
    return await invoke(name, args);
  } catch (error) {
    const text = errorText(error);
    toast(text);
    throw Object.assign(new Error(text), { shown: true });
  }
}

// A command for the selected channel.
export async function cmd(name, args = {}) {
  const ch = S.active;
  if (name === 'command' && args.cmd === 'Take') {
    // Program starts where the operator left the Preview player: the seek goes first. Its answer is not waited for, or
    // what the operator does next would overtake the take.
    // The player may still show the input before the one just chosen.
    const player = chosen ? null : previewPlayer();
    if (player) call('video_ctl', { ch, program: false, op: { op: 'seek', t: player.currentTime }, cue: null }).catch(() => {});
  }
  const turnsPage = S.engine?.program?.render?.type === 'image' && (name === 'program_goto' ||
      (name === 'command' && ['NextStep', 'PrevStep', 'NextItem', 'PrevItem'].includes(args.cmd)));
  if (turnsPage && S.output) S.nextPress = { at: performance.now(), label: S.output.label };
  return call(name, { ch, ...args });
}
