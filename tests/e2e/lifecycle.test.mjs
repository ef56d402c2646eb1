// Starting, ending and starting again: what the operator meets, and what must never be lost on the way.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import {test} from 'node:test';
import {manyStarts} from './starts.mjs';
import {startDesktop, startZuno, until} from './zuno.mjs';

const starts = manyStarts('lifecycle'), {data, start, flag} = starts;
const xdotool = (...words) => execFileSync('xdotool', words, {env: starts.desktop.env, encoding: 'utf8', timeout: 30000}).trim();
const window = (title) => xdotool('search', '--sync', '--name', title);  // waits for it
// The answer may not find its way back any more: the program is ending.
const quit = (zuno) => zuno.evaluate('main', "invoke('quit_app')").catch(() => {});

test('closing the console asks; confirming ends the program in order', async () => {
  const zuno = await start();
  assert.ok(flag());
  await zuno.evaluate('main', "localStorage.setItem('kept', 'yes')");
  await zuno.evaluate('main', "listen('confirm-exit', () => { window.asked = true; }); 0");
  xdotool('windowactivate', '--sync', window('Presentation Control'), 'key', 'alt+F4');
  await zuno.waitFor('main', 'window.asked');
  assert.equal(zuno.child.exitCode, null);

  await quit(zuno);
  assert.equal(await zuno.exitCode(), 0);
  assert.ok(!flag());
  assert.ok(zuno.log().some((line) => line.endsWith('[INFO] Exiting application')));
  assert.ok(zuno.log().some((line) => /\[INFO\] Stopped in \d+ ms$/.test(line)));
});

test('it stays open while the last edit cannot be saved', async () => {
  const zuno = await start(), autosave = path.join(data, 'autosave.zushow');
  fs.rmSync(autosave, {force: true});
  fs.mkdirSync(autosave);  // in the file's place, as a full disk would be
  await zuno.evaluate('main', "listen('changes-unsaved', () => { window.asked = true; }); invoke('new_show')");
  await quit(zuno);
  await zuno.waitFor('main', 'window.asked');
  assert.equal(zuno.child.exitCode, null);
  fs.rmdirSync(autosave);
  await quit(zuno);
  assert.equal(await zuno.exitCode(), 0);
  assert.ok(fs.statSync(autosave).isFile());
});

test('the end of the session ends the program in order too', async () => {
  const zuno = await start();
  zuno.child.kill('SIGTERM');
  assert.equal(await zuno.exitCode(), 0);
  assert.ok(!flag());
});

test('it ends in order, too, when the desktop goes at the same moment', async () => {
  const session = await startDesktop();
  const zuno = await startZuno(session, {data});
  const server = Number(fs.readFileSync(`/tmp/.X${session.display.slice(1)}-lock`, 'utf8'));
  zuno.child.kill('SIGTERM');
  process.kill(server, 'SIGTERM');
  await zuno.exitCode();
  assert.ok(!flag());
  await session.stop();
});

test('the console does not open under Program', async () => {
  const monitors = ['LEFT', 'RIGHT'].map((name, i) => ({name, x: 1280 * i, y: 0, w: 1280, h: 720}));
  const desk = await startDesktop({size: '2560x720', monitors});
  const show = (monitor) => fs.writeFileSync(path.join(data, 'autosave.zushow'), JSON.stringify(
    {version: 2, name: '', cues: [], outputs: [{name: '', monitor}]}));
  for (const [i, {name}] of monitors.entries()) {
    show(name);
    const zuno = await startZuno(desk, {data});
    await zuno.waitFor('main', `Math.floor((screenX + innerWidth / 2) / 1280) === ${1 - i}`);
    await zuno.stop();
  }
  show('');
  await desk.stop();
});

test('local storage and the language survive; the title follows the language', async () => {
  let zuno = await start();
  assert.equal(await zuno.evaluate('main', "localStorage.getItem('kept')"), 'yes');
  const heard = "new Promise((go) => { listen('lang', go); invoke('set_language', {lang: 'VI'}); })";
  assert.equal(await zuno.evaluate('main', heard), 'vi');
  assert.ok(window('Điều khiển trình chiếu'));
  await quit(zuno);
  await zuno.exitCode();

  zuno = await start();
  assert.equal(await zuno.evaluate('main', "invoke('get_language')"), 'vi');
  assert.equal(await zuno.evaluate('main', "invoke('set_language', {lang: 'fr'})"), 'en');
  await quit(zuno);
  assert.equal(await zuno.exitCode(), 0);
});

test('after a sudden death the next start says so, and what was on Program', async () => {
  const zuno = await start();
  await zuno.stop();  // kill -9
  assert.ok(flag());
  const cue = '6e62dcde-4c29-41d2-8796-66a67deff05e';
  fs.writeFileSync(path.join(data, 'program.json'), JSON.stringify([{cueId: null, index: 1}, {cueId: cue, index: 3}]));
  const next = await start();
  const report = '[WARN] The previous run ended abnormally. Program at that time: [(2, None, 3)]';
  assert.ok(next.log().some((line) => line.endsWith(report)));
});

test('what was on Program at an orderly end is not offered, also when the next start is cut short', async () => {
  fs.rmSync(path.join(data, 'running.flag'), {force: true});
  fs.writeFileSync(path.join(data, 'program.json'), '[{"cueId":"6e62dcde-4c29-41d2-8796-66a67deff05e","index":3}]');
  const cut = await start({ready: false});
  await until(() => !fs.existsSync(path.join(data, 'program.json')), 'it starts');
  await cut.stop();
  const next = await start();
  assert.ok(next.log().at(0).includes('starting ====='));
  assert.equal(await next.evaluate('main', "invoke('get_state').then((state) => state.recovery)"), null);
});

test('a second program in the same data directory says so and ends; the first goes on', async () => {
  const first = await start();
  const second = await start({ready: false});
  assert.equal(await second.exitCode(), 1);
  assert.match(second.output, /already running with the data directory/);
  assert.ok(flag());
  assert.equal(await first.evaluate('main', "invoke('get_language')"), 'en');

  // A restart is refused while something is on air or runs, and says what.
  const restart = () => first.evaluate('main', "invoke('restart_app').catch((text) => text)").catch(() => {});
  await first.evaluate('main', "invoke('add_generated', {kind: 'bars', color: '', color2: '', name: 'Bars'})");
  const overlay = () => first.evaluate('main', `invoke('get_state').then((state) =>
    invoke('overlay_toggle', {ch: 0, slot: 0, preview: false, cueId: state.show.show.cues[0].id}))`);
  await overlay();
  assert.equal(await restart(), 'End this before restarting: an overlay on Screen 1');
  await overlay();

  // Else it takes over from the running program.
  const lines = first.log().length;
  await restart();
  assert.equal(await first.exitCode(), 0);
  await until(() => first.log().slice(lines).some((line) => line.includes('starting =====')), 'the new program starts');
  assert.ok(!first.log().slice(lines).some((line) => line.includes('ended abnormally')));
  const successor = +execFileSync('pgrep', ['-fo', `wait-pid ${first.child.pid}( |$)`], {encoding: 'utf8'});
  process.kill(successor, 'SIGKILL');
});

test('the program runs where nothing can be written', async () => {
  const zuno = await start({data: '/proc/zuno'});
  const lines = await zuno.evaluate('main', "invoke('get_state').then((state) => state.logs.map((line) => line.msg).join('\\n'))");
  assert.match(lines, /data directory \/proc\/zuno cannot be written/);
  await quit(zuno);
  assert.equal(await zuno.exitCode(), 0);
});

test('commands answer with the exact texts', async () => {
  const zuno = await start();
  const refusal = (call) => zuno.evaluate('main', `${call}.then(() => 'answered', (text) => text)`);
  assert.equal(await refusal("invoke('Get_language')"), 'Command Get_language not found');
  assert.equal(await refusal("invoke('')"), 'Command  not found');
  const invalid = 'invalid args `msg` for command `ui_log`: ';
  assert.equal(await refusal("invoke('ui_log')"), invalid + 'command ui_log missing required key msg');
  assert.ok((await refusal("invoke('ui_log', {msg: 5})")).startsWith(invalid + 'invalid type'));
  assert.equal(await refusal("invoke('ui_log', new Uint8Array(1))"),
               invalid + 'command ui_log expected a value for key msg but the IPC call used a bytes payload');
  const heard = "new Promise((go) => { listen('log', (line) => line.msg.includes('Chào') && go(line)); " +
    "invoke('ui_log', {msg: 'Chào', extra: 1}); })";
  assert.deepEqual(Object.keys(await zuno.evaluate('main', heard)), ['time', 'level', 'msg']);
  assert.ok(zuno.log().some((line) => line.endsWith('[WARN] UI: Chào')));
});
