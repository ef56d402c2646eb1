// Commands to the program.

import { S } from './core.js';
import { toast } from './dialogs.js';

export function errorText(error) { return typeof error === 'string' ? error : error?.message ?? String(error); }

// What a panel does before a command goes: it gets the name and the arguments. What it sends itself goes first.
let preparations = [];
export function beforeCall(work) { preparations.push(work); }

// Calls a command; a failure is shown to the operator and handed on, marked as shown.
export async function call(name, args = {}) {
  for (const prepare of preparations) {
    try { prepare(name, args); } catch (problem) { reportError(problem); }  // the command goes in any case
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
  const turnsPage = S.engine?.program?.render?.type === 'image' && (name === 'program_goto' ||
      (name === 'command' && ['NextStep', 'PrevStep', 'NextItem', 'PrevItem'].includes(args.cmd)));
  if (turnsPage && S.output) S.nextPress = { at: performance.now(), label: S.output.label };
  return call(name, { ch: S.active, ...args });
}
