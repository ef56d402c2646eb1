// Two screens on monitors of their own, seen from outside: what the audience gets when the operator works, when a
// cable is pulled, and when the outputs are released.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import {once} from 'node:events';
import fs from 'node:fs';
import http from 'node:http';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, files;
const cues = {};
const monitor = (name, x) => ({name, x, y: 0, w: 640, h: 360});
const middle = {left: [1600, 180], right: [2240, 180]};
const call = (command, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(command)}, ${JSON.stringify(args)})`);

async function seen(place) {
  const pixel = await desktop.pixel(...middle[place]);
  const names = {'2,0,0': 'red', '0,2,0': 'green', '0,0,2': 'blue', '0,0,0': 'black', '1,1,0': 'half red over green'};
  return names[pixel.map((value) => Math.round(value / 127.5)).join()] || pixel.join();
}
const shows = (place, colour) => until(async () => await seen(place) === colour, `${place} is ${colour}`).catch(async (problem) => {
  throw new Error(`${problem.message}; it is ${await seen(place)}`);
});
async function take(ch, name, transition = 'Cut') {
  await call('select_preview', {ch, id: cues[name]});
  await call('command', {ch, cmd: 'Take', transition});
  await new Promise((resolve) => setTimeout(resolve, 160));  // a second press within 150 ms counts as a bouncing key
}

before(async () => {
  files = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-screens-'));
  for (const [name, colour] of Object.entries({red: '#f00', green: '#0f0', glass: 'rgba(255,0,0,0.5)'})) {
    execFileSync('convert', ['-size', '640x360', `xc:${colour}`, `PNG32:${path.join(files, name)}.png`]);
  }
  fs.writeFileSync(path.join(files, 'page.html'), `<body style="background:#00f"><script>window.born = Math.random()</script>`);
  desktop = await startDesktop({size: '2560x900', monitors: [{name: 'DESK', x: 0, y: 0, w: 1280, h: 900}, monitor('LEFT', 1280), monitor('RIGHT', 1920)]});
  zuno = await startZuno(desktop);
  await call('add_output');
  const {outputs} = await call('get_state');
  for (const [ch, name] of ['LEFT', 'RIGHT'].entries()) await call('set_output', {ch, settings: {...outputs[ch].settings, monitor: name}});
  await call('add_sources', {paths: ['red', 'green', 'glass'].map((name) => path.join(files, `${name}.png`))});
  await call('add_canva', {url: path.join(files, 'page.html'), name: 'page'});
  for (const cue of (await call('get_state')).show.show.cues) cues[cue.displayName] = cue.id;
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(files);
});

test('each screen shows its own Program, with overlays blended above it', async () => {
  await take(0, 'red');
  await take(1, 'green', 'Fade');
  await shows('left', 'red');
  await shows('right', 'green');
  await call('overlay_toggle', {ch: 1, slot: 0, preview: false, cueId: cues.glass});
  await shows('right', 'half red over green');
  await shows('left', 'red');
});

test('a web page goes on air from Preview and comes back without loading again', async () => {
  const born = async () => {
    const page = await until(() => zuno.page(`file://${path.join(files, 'page.html')}`), 'the page is there');
    return page.evaluate('born');
  };
  await call('select_preview', {ch: 0, id: cues.page});
  const first = await born();
  for (let round = 0; round < 3; ++round) {
    await take(0, 'page');
    await shows('left', 'blue');
    await take(0, 'red');
    await shows('left', 'red');
  }
  await take(0, 'page');
  await shows('left', 'blue');
  assert.equal(await born(), first);
  await call('end_program', {ch: 0});
  await shows('left', 'black');
  await take(0, 'page');
  await shows('left', 'blue');
});

test('a web page that does not answer leaves the audience its picture, and goes on air once it does', async () => {
  const asked = [];
  const server = http.createServer((_, answer) => asked.push(answer)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  await call('add_canva', {url: `http://127.0.0.1:${server.address().port}/`, name: 'slow'});
  cues.slow = (await call('get_state')).show.show.cues.at(-1).id;
  await take(0, 'red');
  await shows('left', 'red');
  await take(0, 'slow');
  await zuno.waitForLog('does not answer yet');
  assert.equal(await seen('left'), 'red');
  for (const answer of asked) answer.writeHead(200, {'Content-Type': 'text/html'}).end('<body style="background:#00f">');
  await shows('left', 'blue');
  server.close();
});

test('the curtain lies above everything and lifts again', async () => {
  await call('command', {ch: 1, cmd: 'Black'});
  await shows('right', 'black');
  await call('command', {ch: 1, cmd: 'Restore'});
  await shows('right', 'half red over green');
});

test('the console keeps the keyboard while screens change', async () => {
  await zuno.evaluate('main', "window.typed = ''; addEventListener('keydown', (event) => { typed += event.key; }, true); 0");
  for (const [i, name] of ['red', 'page', 'green', 'page', 'red'].entries()) {
    await take(0, name);
    execFileSync('xdotool', ['key', String(i)], {env: desktop.env});
  }
  await zuno.waitFor('main', "typed === '01234'");
});

test('a pulled cable takes its own screen only, and all comes back with it', async () => {
  await shows('left', 'red');
  desktop.xrandr('--delmonitor', 'RIGHT');
  await zuno.waitForLog('Output screen lost RIGHT');
  await until(async () => await seen('right') !== 'half red over green', 'the lost screen is empty');
  assert.equal(await seen('left'), 'red');
  desktop.xrandr('--setmonitor', 'RIGHT', '640/640x360/360+1920+0', 'none');
  await shows('right', 'half red over green');
  assert.equal(zuno.log().filter((line) => line.includes('Output screen lost')).length, 1);
});

test('a page whose process dies comes back as it was, and a half moved T-bar at 0', async () => {
  const crash = async (label, times) => {
    const page = await until(() => zuno.page(label), `${label} is there`);
    page.send('Page.crash').catch(() => {});
    await until(() => zuno.log().filter((line) => line.includes(`${label} crashed`)).length === times, `${label} crashes`);
  };
  await zuno.evaluate('main', `selectChannel(1); invoke('select_preview', {ch: 1, id: '${cues.red}'})`);
  await zuno.waitFor('main', 'previewReady() && (onTbarSet({pos: 60}), tbar.active)');
  await until(async () => await seen('right') !== 'half red over green', 'Preview is mixed in');
  // When the memory ends, the system ends the processes with the highest number first: the console, never Program.
  const read = (file) => { try { return fs.readFileSync(file, 'utf8'); } catch { return ''; } };  // the process may have ended
  const children = (pid) => read(`/proc/${pid}/task/${pid}/children`).split(' ').filter(Boolean)
    .flatMap((child) => [child, ...children(child)]);
  const danger = (pid) => +read(`/proc/${pid}/oom_score_adj`);
  const processes = children(zuno.child.pid), first = Math.max(...processes.map(danger));
  for (const pid of processes.filter((pid) => danger(pid) === first)) process.kill(pid, 'SIGKILL');
  await zuno.waitForLog('main crashed');
  await shows('right', 'half red over green');
  assert.ok(!zuno.log().some((line) => /program-\d+ crashed/.test(line)), 'Program is not among the first');
  for (let round = 1; round <= 6; ++round) {
    for (const label of ['program-1', 'overlay-1']) {
      await crash(label, round);
      await zuno.waitFor(label, `document.querySelector('img')?.complete`);
      await shows('right', 'half red over green');
    }
    for (const [name, colour] of [['red', 'red'], ['green', 'half red over green']]) {  // what stands still looks right, too
      await take(1, name);
      await shows('right', colour);
    }
  }
  for (let round = 0; round < 5; ++round) {
    await call('add_output');
    const {label} = (await call('get_state')).outputs[2];
    await until(() => zuno.page(label), `${label}, made after the crashes, has its link`);
    await call('remove_output', {ch: 2});
  }
});

test('released outputs leave nothing on the screens', async () => {
  const empty = (await desktop.pixel(2400, 800)).join();
  await call('set_outputs_released', {on: true});
  await shows('left', empty);
  await shows('right', empty);
  await call('set_outputs_released', {on: false});
  await shows('left', 'red');
  await shows('right', 'half red over green');
});

test('a double take of a playing video ends on air, not beneath the picture before it', async () => {
  const film = path.join(files, 'film.mp4');
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'color=lime:s=640x360:r=25:d=30', '-pix_fmt', 'yuv420p', film]);
  await call('add_sources', {paths: [film]});
  cues.film = (await call('get_state')).show.show.cues.find((cue) => cue.displayName === 'film').id;
  await call('set_outputs_released', {on: false});
  await take(0, 'red');
  await take(0, 'film');
  await shows('left', 'green');
  for (let round = 0; round < 6; ++round) {
    // Back and at once on air again: the video goes on where it was, so it seeks while it loads.
    for (const name of ['red', 'film']) {
      await call('command', {ch: 0, cmd: 'Take', transition: 'Cut'});
      await new Promise((resolve) => setTimeout(resolve, 160));
      await zuno.waitFor('main', `S.chans[0].program?.cue.id === '${cues[name]}'`);
    }
    await shows('left', 'green');
  }
});

test('a film goes on where it was when its page dies', async () => {
  await take(0, 'film');
  const at = await zuno.waitFor('program-0', `document.querySelector('video')?.currentTime > 4 && document.querySelector('video').currentTime`);
  (await zuno.page('program-0')).send('Page.crash').catch(() => {});
  await zuno.waitForLog('program-0 crashed');
  await zuno.waitFor('main', `S.chans[0].program.render.seekTo >= ${at}`);
  await shows('left', 'green');
});

test('what begins on a screen goes on there, whatever the operator works on meanwhile', async () => {
  const film = path.join(files, 'short.mp4');
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'color=blue:s=640x360:r=25:d=5', '-pix_fmt', 'yuv420p', film]);
  await call('add_sources', {paths: [film]});
  const cue = (await call('get_state')).show.show.cues.find((each) => each.displayName === 'short');
  cues.short = cue.id;
  const trigger = {event: 'end', function: 'CutDirect', input: 'green', value: '', delayMs: 0};
  await call('update_cue', {cue: {...cue, triggers: [trigger]}});
  await call('overlay_clear', {ch: 1});
  await take(1, 'red');
  await shows('right', 'red');

  await call('set_active_channel', {ch: 0});
  await take(0, 'short');
  await shows('left', 'blue');
  await call('set_active_channel', {ch: 1});
  await shows('left', 'green');
  assert.equal(await seen('right'), 'red');

  await call('set_active_channel', {ch: 0});
  const items = Object.entries({red: 3, page: 60, green: 60}).map(([name, duration]) => ({cue: cues[name], duration, transition: 'Cut'}));
  await call('playlist_set', {playlist: {items, looped: false}});
  await call('playlist_cmd', {cmd: 'start', index: 0});
  await shows('left', 'red');
  await call('set_active_channel', {ch: 1});
  await shows('left', 'blue');
  await call('playlist_cmd', {cmd: 'next', index: null});
  await shows('left', 'green');
  assert.equal(await seen('right'), 'red');
  await call('playlist_cmd', {cmd: 'stop', index: null});
  await call('set_active_channel', {ch: 0});
});

test('outputs reach their monitors also when a graphics processor draws the pages', async () => {
  const {outputs} = await call('get_state');
  await zuno.stop();
  const data = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-gpu-'));
  fs.writeFileSync(path.join(data, 'settings.json'), JSON.stringify({gpuMode: 'high'}));
  zuno = await startZuno(desktop, {data});
  await call('set_output', {ch: 0, settings: {...outputs[0].settings, monitor: 'LEFT'}});
  await call('add_sources', {paths: [path.join(files, 'red.png')]});
  cues.red = (await call('get_state')).show.show.cues[0].id;
  await take(0, 'red');
  await shows('left', 'red');
  await zuno.stop();
  await removeFolder(data);
});
