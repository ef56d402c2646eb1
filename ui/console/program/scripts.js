// The show's scripts: small programs of the operator that call the same functions as keys and remote controls.
//
// A script reaches nothing but the show. It runs in a worker inside a hidden frame (script.html) that has no origin and no
// network; the frame and this page talk by messages. The frame comes from a host of its own, and so has a process of its
// own: a script that never comes to an end, or fills the memory, holds up nothing and is stopped with its frame. The frame
// of one that has come to its end serves the next, which starts at once; the browser keeps some memory of every closed one.

import { addTexts, t } from '../../shared/i18n.js';
import { $, el, redraw, S, setDisabled, setText, when } from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { answering, call, errorText } from '../common/commands.js';
import { recordings, streams } from '../cast/recording.js';

let runs = new Map();  // name -> {frame}
let spare = null;      // a run whose script has ended: its frame serves the next
let lines = [];        // the newest 300 of all scripts
let chosen = 0;        // the script in the editor
let tellNewName = () => {};
const LONGEST_SILENCE = 15;  // seconds; a frame gives a sign of life every second while its process lives

function find(name) { return (S.show.scripts ?? []).find(script => script.name === name); }

function stateForScripts() {
  const describe = bus => {
    const number = bus ? S.show.cues.findIndex(cue => cue.id === bus.cue.id) + 1 : 0;
    return bus ? { number, name: bus.cue.displayName, id: bus.cue.id, kind: bus.cue.kind } : null;
  };
  const works = outputs => outputs.some(output => !['error', 'stopped'].includes(output.state));
  return {
    inputs: S.show.cues.map((cue, i) => ({ number: i + 1, name: cue.displayName, id: cue.id, kind: cue.kind })),
    program: describe(S.engine?.program),
    preview: describe(S.engine?.preview),
    recording: works(recordings()),
    streaming: works(streams()),
    playlist: S.playlist,
    replay: S.replay ?? null,
  };
}

export function startScript(name) {
  const script = find(name);
  if (!script) throw new Error(t('scr2.missing', { name }));
  stopScript(name);
  const ended = spare, frame = ended?.frame ?? el('iframe', { sandbox: 'allow-scripts', hidden: true });
  const run = { frame, code: script.code, logged: 0, second: 0, silent: 0, over: false };
  spare = null;
  runs.set(name, run);
  if (ended) {
    begin(run);
  } else {
    frame.src = 'zuno://script/';
    document.body.append(frame);
  }
  log(name, t('scr2.started'));
}
function begin(run) { run.frame.contentWindow.postMessage({ code: run.code, crowded: t('scr2.crowded') }, '*'); }

// `reusable`: the script itself has come to its end.
function end(name, text, reusable = false) {
  const run = runs.get(name);
  if (!run) return;
  runs.delete(name);
  run.over = true;
  if (reusable && !spare) spare = run;
  else run.frame.remove();
  log(name, text);
}
export function stopScript(name) { end(name, t('scr2.stopped')); }
export function stopAllScripts() { for (const name of [...runs.keys()]) stopScript(name); }

function log(name, text) {
  const line = `[${name}] ${text}`;
  lines = [...lines, line].slice(-300);
  invoke('ui_log', { msg: 'Script ' + line, info: true }).catch(() => {});
  drawSoon();
}

// A script that logs in a loop must not push everything else out of the system's log.
function logFromScript(name, run, text) {
  const second = Math.floor(performance.now() / 1000);
  if (run.second !== second) Object.assign(run, { second, logged: 0 });
  if (++run.logged <= 10) return log(name, text);
  lines = [...lines, `[${name}] ${text}`].slice(-300);
  drawSoon();
}

function endDeadOnes() {
  for (const [name, run] of [...runs]) if (++run.silent > LONGEST_SILENCE) end(name, t('scr2.died'));
  if (spare && ++spare.silent > 3) {
    spare.frame.remove();
    spare = null;
  }
}

async function serve(name, run, message) {
  run.silent = 0;
  const answer = reply => { if (!run.over) run.frame.contentWindow?.postMessage({ id: message.id, ...reply }, '*'); };
  switch (message.kind) {
    case 'ready': return begin(run);
    case 'end':
      return end(name, message.error === undefined ? t('scr2.finished') : t('scr2.error', { e: message.error }), true);
    case 'log': return logFromScript(name, run, String(message.text));
    case 'state': return answer({ value: stateForScripts() });
    case 'function': {
      const { function: wanted, input, value } = message;
      try {
        await invoke('function_run', { function: String(wanted), input: String(input), value: String(value) });
        return answer({ value: true });
      } catch (error) {
        return answer({ error: errorText(error) });
      }
    }
  }
}

// The dialog

let drawing = false;
function drawSoon() {
  if (drawing || !$('dlgScripts').open) return;
  drawing = true;
  requestAnimationFrame(() => {
    drawing = false;
    drawScripts();
  });
}

function drawScripts() {
  const scripts = S.show.scripts ?? [], list = $('scriptList');
  const names = scripts.map(({ name }) => (runs.has(name) ? '● ' : '') + name), key = JSON.stringify([names, chosen]);
  if (list.drawnFor !== key) {  // a script that logs must not take the button from under a click
    list.drawnFor = key;
    redraw(list, names.map((name, i) =>
      el('li', { class: i === chosen && 'on' }, el('button', {
        onclick: async () => {
          await saveScript();
          choose(i);
        },
      }, name))));
  }
  const log = $('scriptLog'), atEnd = log.scrollHeight - log.scrollTop - log.clientHeight < 20;
  setText(log, lines.slice(-120).join('\n'));
  if (atEnd) log.scrollTop = log.scrollHeight;
  setText($('scriptState'), runs.size ? t('scr2.running', { list: [...runs.keys()].join(', ') }) : '');
  for (const id of ['scriptName', 'scriptCode', 'scriptRun', 'scriptStop', 'scriptRemove', 'scriptSave'])
    setDisabled($(id), !scripts.length);
}

function choose(index) {
  const scripts = S.show.scripts ?? [];
  chosen = Math.max(0, Math.min(index, scripts.length - 1));
  $('scriptName').value = scripts[chosen]?.name ?? '';
  $('scriptCode').value = scripts[chosen]?.code ?? '';
  drawScripts();
}

async function store(scripts) {
  await call('scripts_set', { scripts });
  S.show.scripts = scripts;
}

// False when another script has the name already: then only what it does is kept.
async function saveScript() {
  const scripts = S.show.scripts ?? [], script = scripts[chosen];
  if (!script) return true;
  const typed = $('scriptName').value.trim() || script.name, code = $('scriptCode').value;
  const taken = scripts.some((other, i) => i !== chosen && other.name === typed);
  const name = taken ? script.name : typed;
  if (taken) toast(t('scr2.taken'));
  if (name === script.name && code === script.code) return !taken;
  if (name !== script.name && runs.has(script.name)) {
    runs.set(name, runs.get(script.name));
    runs.delete(script.name);
  }
  await store(scripts.map((other, i) => i === chosen ? { name, code } : other));
  if (name !== script.name) tellNewName(script.name, name);
  drawScripts();
  return !taken;
}

async function addScript() {
  if (!await saveScript()) return;
  const scripts = S.show.scripts ?? [];
  let number = 1;
  while (find('Script ' + number)) number++;
  await store([...scripts, { name: 'Script ' + number, code: t('scr2.example') }]);
  choose(scripts.length);
  $('scriptName').select();
}

async function removeScript() {
  const script = (S.show.scripts ?? [])[chosen];
  if (!script) return;
  stopScript(script.name);
  await store(S.show.scripts.filter(other => other !== script));
  choose(chosen);
}

// `onNewName(old, name)`: for what names scripts and is not in the show yet.
export function openScripts(onNewName = () => {}) {
  tellNewName = onNewName;
  const closed = openDialog('dlgScripts');
  choose(chosen);
  closed.then(() => saveScript()).catch(() => {});
  return closed;
}

addDialog('dlgScripts', { title: 'scr2.title', size: 'wide', ok: null }, `
  <div class="body scripts">
    <div class="form"><ul id="scriptList" class="layer-rows"></ul><button type="button" id="scriptAdd"
        data-i18n="scr2.add"></button></div>
    <div class="form">
      <label class="field"><span data-i18n="field.displayName"></span><input id="scriptName" type="text"></label>
      <textarea id="scriptCode" spellcheck="false" rows="14" data-i18n-title="scr2.code"></textarea>
      <div class="toolbar"><button type="button" id="scriptRun" data-i18n="scr2.run"></button><button type="button"
          id="scriptStop" data-i18n="scr2.stop"></button><button type="button" id="scriptSave"
          data-i18n="common.save"></button><button type="button" id="scriptRemove" data-i18n="scr2.remove"></button>
        <span id="scriptState" class="note"></span></div>
      <pre id="scriptLog"></pre>
    </div>
  </div>
`);
$('dlgScripts').querySelector('[data-close]').dataset.i18n = 'common.close';  // what was written is kept

when('start', () => {
  $('scriptAdd').onclick = () => addScript().catch(() => {});
  $('scriptSave').onclick = () => saveScript().catch(() => {});
  $('scriptRemove').onclick = () => removeScript().catch(() => {});
  $('scriptRun').onclick = async () => {
    if (await saveScript()) startScript(S.show.scripts[chosen].name);
  };
  $('scriptStop').onclick = () => stopScript(S.show.scripts[chosen].name);
  $('scriptCode').onkeydown = event => {
    if (event.key !== 'Tab' || event.shiftKey) return;
    event.preventDefault();
    event.target.setRangeText('  ', event.target.selectionStart, event.target.selectionEnd, 'end');
  };
  // Pages of titles lie in frames, too, and can send messages: only a run's own frame is heard.
  addEventListener('message', event => {
    if (spare && event.source === spare.frame.contentWindow) spare.silent = 0;
    for (const [name, run] of runs) {
      if (event.source === run.frame.contentWindow && event.data) return serve(name, run, event.data);
    }
  });
  setInterval(endDeadOnes, 1000);
  answering('script', ({ op, name }) => {
    if (op === 'scriptstart') startScript(name);
    else if (op === 'scriptstop') stopScript(name);
    else stopAllScripts();
  });
});
when('show', drawSoon);
when('language', drawSoon);

addTexts({
  'scr2.title': ['Scripts', 'Script'],
  'scr2.add': ['+ New', '+ Mới'],
  'scr2.run': ['▶ Run', '▶ Chạy'],
  'scr2.stop': ['■ Stop', '■ Dừng'],
  'scr2.remove': ['Remove', 'Xóa'],
  'scr2.code': ['The script', 'Nội dung script'],
  'scr2.started': ['started', 'bắt đầu'],
  'scr2.finished': ['finished', 'xong'],
  'scr2.stopped': ['stopped', 'đã dừng'],
  'scr2.died': [
    'its process has ended, most likely for lack of memory',
    'tiến trình của script đã kết thúc, có lẽ do thiếu bộ nhớ',
  ],
  'scr2.error': ['error: {e}', 'lỗi: {e}'],
  'scr2.running': ['Running: {list}', 'Đang chạy: {list}'],
  'scr2.crowded': [
    'too many calls at once: write "await" before API.Function and API.State',
    'gọi quá nhiều cùng lúc: hãy viết "await" trước API.Function và API.State',
  ],
  'scr2.missing': ['No script named "{name}"', 'Không có script tên "{name}"'],
  'scr2.taken': ['Another script already has this name', 'Đã có script khác dùng tên này'],
  'scr2.example': [
    `// Takes the next input to Program with a fade.
await API.Function('PreviewInputNext');
await Sleep(1000);
await API.Function('Fade');
await Sleep(1000);
const state = await API.State();
API.Log('On Program:', state.program?.name);
`,
    `// Đưa input kế tiếp lên Program bằng hiệu ứng mờ.
await API.Function('PreviewInputNext');
await Sleep(1000);
await API.Function('Fade');
await Sleep(1000);
const state = await API.State();
API.Log('Trên Program:', state.program?.name);
`,
  ],
});
