// Presentations as the audience and the operator see them: real decks in the real office, on two screens.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import http from 'node:http';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const slow = 90000;  // the office on a busy machine
let desktop, zuno, folder, cues = {};
const call = (name, args = {}) => zuno.evaluate('main', `invoke('${name}', ${JSON.stringify(args)})`);
const screen = async (ch) => zuno.evaluate('main', `S.chans[${ch}]`);
const place = ({info}) => `${info.itemIndex}.${info.step}`;
const pause = () => new Promise((resolve) => setTimeout(resolve, 160));  // sooner, a press counts as a bouncing key

// Until what a screen has on Program, or in Preview, satisfies the test.
async function seen(ch, what, satisfies, bus = 'program') {
  let now;
  const found = async () => (now = (await screen(ch))?.[bus]) && now.info.state === 'Ready' && satisfies(now);
  await until(found, what, slow).catch((problem) => {
    throw new Error(`${problem.message}; there is ${now && `${now.cue.displayName} ${now.info.state} ${place(now)}`}`);
  });
  return now;
}
const stands = (ch, at) => seen(ch, `screen ${ch + 1} stands at ${at}`, (bus) => !bus.info.inTransition && place(bus) === at);
async function press(cmd, ch = 0) {
  await call('command', {ch, cmd});
  await pause();
}
async function prepare(ch, name, index) {
  await call('select_preview', {ch, id: cues[name], index});
  return seen(ch, `${name} in Preview`, ({cue, info}) => cue.id === cues[name] && (!index || info.itemIndex === index), 'preview');
}
async function take(ch, name, index) {
  await prepare(ch, name, index);
  await press('Take', ch);
  return seen(ch, `${name} on Program`, ({cue}) => cue.id === cues[name]);
}

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-slides-'));
  execFileSync(new URL('../samples/make-samples', import.meta.url).pathname, [folder, 'anim_test.pptx']);
  execFileSync(new URL('../samples/make-deck', import.meta.url).pathname, [path.join(folder, 'company.ppsx')]);
  fs.copyFileSync(path.join(folder, 'anim_test.pptx'), path.join(folder, 'other.pptx'));
  execFileSync('convert', ['-size', '640x360', 'xc:orange', path.join(folder, 'still.png')]);
  const monitor = (name, x) => ({name, x, y: 0, w: 640, h: 360});
  desktop = await startDesktop({size: '2560x900', monitors: [{name: 'DESK', x: 0, y: 0, w: 1280, h: 900}, monitor('LEFT', 1280), monitor('RIGHT', 1920)]});
  zuno = await startZuno(desktop);
  await call('add_output');
  const {outputs} = await call('get_state');
  for (const [ch, name] of ['LEFT', 'RIGHT'].entries()) await call('set_output', {ch, settings: {...outputs[ch].settings, monitor: name}});
  await call('add_sources', {paths: [folder]});
  for (const cue of (await call('get_state')).show.show.cues) cues[cue.displayName] = cue.id;
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('Preview has the pictures of all slides and their click steps', async () => {
  await prepare(0, 'anim_test');
  const {info} = await seen(0, 'all pictures', ({info}) => info.thumbnails.length === 4 && info.thumbnails.every(Boolean), 'preview');
  assert.deepEqual(info.stepCounts, [3, 1, 1, 0]);
  assert.equal(info.livePreview, false);
});

test('on Program the show goes click by click, whatever Preview does', async () => {
  const {render} = await take(0, 'anim_test');
  assert.equal(render.type, 'native');
  for (const at of ['1.1', '1.2', '1.3', '2.0', '2.1']) {
    await press('NextStep');
    await stands(0, at);
  }
  await prepare(0, 'anim_test', 3);
  await stands(0, '2.1');
  for (let i = 0; i < 3; ++i) await press('NextStep');
  await stands(0, '4.0');
  for (let i = 0; i < 4; ++i) await press('PrevStep');
  await stands(0, '2.0');
});

test('another screen shows the same deck as pictures, on a slide of its own', async () => {
  const {render} = await take(1, 'anim_test', 2);
  assert.equal(render.type, 'image');
  await press('NextStep', 1);
  await stands(1, '3.0');
  await stands(0, '2.0');
  await call('add_output');
  await take(2, 'anim_test', 4);
  await stands(2, '4.0');
  await call('remove_output', {ch: 2});
});

test('a deck that a screen shows directly is pictures, and Program keeps its show', async () => {
  const source = (source, cueId = null) => call('set_screen_source', {ch: 0, source, cueId, index: 2});
  await source('input', cues.other);
  const {render} = await seen(0, 'the second slide', ({info}) => info.itemIndex === 2, 'aux');
  assert.equal(render.type, 'image');
  await source('program');
  assert.equal((await take(1, 'other')).render.type, 'image');
  await stands(0, '2.0');
});

test('decks taken in turn go on where they stood', async () => {
  await press('NextStep');
  await stands(0, '2.1');
  await take(0, 'other');
  await press('NextStep');
  await stands(0, '1.1');
  await take(0, 'still');
  await take(0, 'anim_test');
  await stands(0, '2.1');
  await take(0, 'other');
  await stands(0, '1.1');
});

test('an office that dies takes no picture from the audience, and the show comes back at its step', async () => {
  const {render} = await stands(0, '1.1');
  const property = execFileSync('xprop', ['-id', String(render.hwnd), '_NET_WM_PID'], {env: desktop.env, encoding: 'utf8'});
  const colour = [0x20, 0x38, 0x64];
  await until(async () => (await desktop.pixel(1290, 10)).join() === colour.join(), 'the slide is seen');
  process.kill(Number(property.split('= ')[1]), 'SIGKILL');
  await until(async () => {
    assert.deepEqual(await desktop.pixel(1290, 10), colour);
    const {program} = await screen(0);
    return program.info.state === 'Ready' && program.render.hwnd !== render.hwnd;
  }, 'the show is back', slow);
  await stands(0, '1.1');
  assert.deepEqual(await desktop.pixel(1290, 10), colour);
});

test('a company\'s show: hidden slides are passed over, each press is one step, and its last slide stays', async () => {
  const colour = () => desktop.pixel(1290, 10);
  await prepare(0, 'company');
  await seen(0, 'the first slide that is not hidden', (bus) => place(bus) === '2.0', 'preview');
  await take(0, 'company');
  await stands(0, '2.0');
  assert.deepEqual(await colour(), [0x20, 0x38, 0x64]);
  for (const at of ['4.0', '4.1', '4.2', '4.3', '4.4', '4.4']) {
    await press('NextStep');
    await stands(0, at);
  }
  await new Promise((resolve) => setTimeout(resolve, 1500));  // longer than the slide's own time
  await stands(0, '4.4');
  assert.deepEqual(await colour(), [0x38, 0x57, 0x23]);
  for (const at of ['4.3', '4.2', '4.1', '4.0', '2.0', '2.0']) {
    await press('PrevStep');
    await stands(0, at);
  }
});

test('Preview shows where a waiting show goes on, and what it shows comes on air', async () => {
  await take(0, 'anim_test', 1);
  await press('NextStep');
  await stands(0, '1.1');
  await take(0, 'still');
  await prepare(0, 'anim_test');
  await seen(0, 'the step where it left Program', (bus) => place(bus) === '1.1', 'preview');
  await call('preview_goto', {ch: 0, index: 2});
  await call('preview_goto', {ch: 0, index: 1});
  await press('Take');
  await seen(0, 'anim_test on Program', ({cue}) => cue.id === cues.anim_test);
  await stands(0, '1.0');
});

test('a stranger\'s deck with comments comes on air as fast as any, and fetches nothing', async () => {
  const asked = [];
  const server = http.createServer((request, response) => {
    asked.push(request.url);
    response.end();
  }).unref();
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  const file = path.join(folder, 'stranger.pptx'), colour = [0x20, 0x38, 0x64];
  execFileSync(new URL('../samples/make-deck', import.meta.url).pathname, [file, `http://127.0.0.1:${server.address().port}/api/?Function=Cut`]);
  await call('add_sources', {paths: [file]});
  await until(async () => (cues.stranger = (await call('get_state')).show.show.cues.find((cue) => cue.displayName === 'stranger')?.id), 'it is added');
  const shown = async (name) => {
    await take(0, 'still');
    await prepare(0, name, 1);
    const start = Date.now();
    await press('Take');
    await until(async () => (await desktop.pixel(1290, 300)).join() === colour.join(), `${name} is seen`, slow);
    return Date.now() - start;
  };
  const plain = await shown('other'), commented = await shown('stranger');
  assert.ok(commented < plain + 7000, `${commented} ms, and ${plain} ms without comments`);  // it used to be black for much longer
  await press('NextStep');
  await stands(0, '1.1');
  assert.deepEqual(asked, []);
});
