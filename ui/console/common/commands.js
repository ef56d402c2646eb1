// Commands to the program.

import { S, when } from './core.js';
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

// Does what the program asks this page for, and answers it: {ask, until} stand in the event. Once it waits no longer it
// has said that nothing happened, so nothing does.
export function answering(event, work) {
  listen(event, payload => {
    let error = null;
    if (payload.until < Date.now()) error = 'too late';
    else try { work(payload); } catch (problem) { error = errorText(problem); }
    if (payload.ask) invoke('console_answer', { ask: payload.ask, error }).catch(() => {});
  });
}
when('ready', () => invoke('console_answer', { ask: 0, error: null }).catch(() => {}));

// A command for the selected channel.
export async function cmd(name, args = {}) {
  const turnsPage = S.engine?.program?.render?.type === 'image' && (name === 'program_goto' ||
      (name === 'command' && ['NextStep', 'PrevStep', 'NextItem', 'PrevItem'].includes(args.cmd)));
  if (turnsPage && S.output) S.nextPress = { at: performance.now(), label: S.output.label };
  return call(name, { ch: S.active, ...args });
}
