// What has just happened comes back, and every screen then shows what it showed before.
import assert from 'node:assert/strict';
import {execFileSync, spawn} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {freePort, removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-replay-'));
let desktop, zuno, film, photos, sender;

const page = (script) => zuno.evaluate('main', script);
const wish = {id: null, secs: null, speed: null, program: null, back: null, angle: null, inputs: null, angles: null};
const replay = (cmd, args = {}) => page(`invoke('replay_cmd', ${JSON.stringify({cmd, ...wish, ...args})})`);
const state = () => page("invoke('replay_get')");
const shown = (ch) => `S.chans.find((channel) => channel.ch === ${ch})?.program`;
const onProgram = (name, ch = 0) => zuno.waitFor('main', `${shown(ch)}?.cue.displayName === '${name}'`, 60000);
// Until a replay has been on Program, however short it is.
async function play(args) {
  await page(`window.programs = [];
    window.notePrograms ??= listen('engine', ({channels}) => programs.push(channels[0].program?.cue.displayName)); 0`);
  await replay('play', args);
  await zuno.waitFor('main', "programs.includes('Replay')", 60000);
}
async function take(id, ch = 0) {
  await page(`invoke('select_preview', {ch: ${ch}, id: '${id}', index: null})`);
  await zuno.waitFor('main', `S.chans[${ch}].preview?.cue.id === '${id}' && S.chans[${ch}].preview.info.state === 'Ready'`, 60000);
  await page(`invoke('command', {ch: ${ch}, cmd: 'TakeNow'})`);
  await zuno.waitFor('main', `${shown(ch)}?.cue.id === '${id}'`, 60000);
}
// Where the film with this text in its address stands on a screen; null while it is not there.
const position = (text, ch = 0) => zuno.evaluate(`program-${ch}`, `[...document.querySelectorAll('.layer video')]
  .filter((video) => decodeURIComponent(video.currentSrc).includes('${text}') && !video.paused).map((video) => video.currentTime)[0] ?? null`);

before(async () => {
  const clip = path.join(folder, 'film.mp4');
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=size=320x180:rate=25', '-t', '600', '-c:v', 'libx264',
                          '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', clip]);
  const pictures = ['red', 'blue', 'green'].map((colour) => {
    const file = path.join(folder, `${colour}.png`);
    execFileSync('convert', ['-size', '320x180', `xc:${colour}`, file]);
    return file;
  });
  desktop = await startDesktop();
  zuno = await startZuno(desktop);
  await page(`invoke('add_sources', {paths: ${JSON.stringify([clip, pictures[0]])}})`);
  await zuno.waitFor('main', 'S.show.cues.length === 2');
  [film, photos] = await page('S.show.cues.map((cue) => cue.id)');
  await take(film);
  await replay('start');
  await until(async () => (await state()).buffered > 6, 'the buffer fills', 90000);
});
after(async () => {
  sender?.kill('SIGKILL');
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('a replay begins anew when it is played again, and the film goes on where it was left', async () => {
  await replay('last', {secs: 4});
  const left = await position('film.mp4');
  await play({speed: 0.5});
  let last = 0;
  await until(async () => (last = await position('event_1')) > 1, 'the clip plays', 60000);
  await replay('play', {speed: 1});
  await until(async () => {
    const before = last;
    last = await position('event_1') ?? before;
    return last < before;
  }, 'it has begun anew');
  await onProgram('film');
  const back = await until(() => position('film.mp4'), 'the film plays');
  assert.ok(back > left - 0.1 && back < left + 8, `left at ${left}, back at ${back}`);
});

test('a film that the operator had stopped stands still again afterwards', async () => {
  await page("invoke('command', {ch: 0, cmd: 'PlayPause'})");
  await until(async () => await position('film.mp4') === null, 'the film stands');
  await play({speed: 2});
  await onProgram('film');
  // But for a clip that the page has open, unseen, because it may be asked for next.
  await zuno.waitFor('program-0', `[...document.querySelectorAll('.layer video')]
    .every((video) => video.currentSrc.includes('film.mp4') || video.parentNode === ahead?.layer)`, 60000);
  await new Promise((done) => setTimeout(done, 1000));
  assert.equal(await position('film.mp4'), null);
  await page("invoke('command', {ch: 0, cmd: 'PlayPause'})");
  await until(() => position('film.mp4'), 'the film plays');
});

test('the screen it was played on returns, whichever screen is selected by then', async () => {
  await page("invoke('add_output')");
  await zuno.waitFor('main', 'S.chans.length === 2', 60000);
  await take(photos, 1);
  await page('selectChannel(0)');
  await play({speed: 1});
  await page('selectChannel(1)');
  await onProgram('film');
  assert.equal(await page(`${shown(1)}.cue.displayName`), 'red');
  await page('selectChannel(0)');
});

test('an event of little more than half a second returns, too, and nothing follows one that was taken off by hand', async () => {
  // Marks lie at Program's newest encoded picture: the event may be shorter or longer than the time between them.
  await until(async () => {
    await replay('in');
    await new Promise((done) => setTimeout(done, 650));
    await replay('out').catch(() => {});  // too short
    return (await state()).events.at(-1).secs < 3;
  }, 'a short event');
  await play({speed: 1});
  await onProgram('film');
  await play({id: 1, speed: 1});
  await take(photos);
  await new Promise((done) => setTimeout(done, 6000));  // longer than the clip
  assert.equal(await page(`${shown(0)}.cue.displayName`), 'red');
});

test('a network camera with few key pictures gives an angle that begins with the event, until it is pulled out', async () => {
  const port = await freePort();
  await page(`invoke('add_stream', {url: 'rtmp://:${port}/live', name: 'Camera'})`);
  await zuno.waitFor('main', "S.show.cues.some((cue) => cue.displayName === 'Camera')");
  const camera = await page("S.show.cues.find((cue) => cue.displayName === 'Camera').id");
  await replay('inputs', {inputs: [camera]});
  await until(async () => (await page(`invoke('cue_source_info', {id: '${camera}'})`)).status?.includes('waiting'), 'the port is open');
  sender = spawn('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', 'testsrc=size=320x180:rate=25', '-c:v', 'libx264',
                            '-pix_fmt', 'yuv420p', '-f', 'flv', `rtmp://127.0.0.1:${port}/live/any`], {stdio: 'ignore'});
  await until(async () => (await state()).cams[0]?.buffered > 5, 'the camera is kept', 90000);
  await replay('last', {secs: 3});
  const event = (await state()).events.at(-1);
  assert.deepEqual(event.angles.map(({name}) => name), ['Program', 'Camera']);
  const seconds = (file) => Number(execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', file]));
  assert.ok(Math.abs(seconds(event.angles[1].path) - 3) < 0.5, `${seconds(event.angles[1].path)} s`);
  await replay('play', {angle: 1, speed: 1});
  await until(() => position('_cam0'), 'the angle plays', 60000);
  await onProgram('red');
  sender.kill('SIGKILL');
  await until(async () => (await state()).cams[0].buffered === 0, 'the camera is gone');
  await until(async () => {
    await replay('last', {secs: 3});
    return (await state()).events.at(-1).angles.length === 1;
  }, 'an event without it');
});

test('starred events become one film', async () => {
  for (const {id} of (await state()).events.slice(0, 2)) await replay('star', {id});
  await page(`invoke('cast_get').then(({config}) => invoke('cast_set', {config: {...config, recorders: config.recorders.map((each) => ({...each, folder: ${JSON.stringify(folder)}}))}, clearKeys: null}))`);
  await replay('export', {speed: 1});
  const {export: made, events} = await until(async () => { const now = await state(); return !now.export.running && now; }, 'the export', 120000);
  assert.equal(made.error, undefined);
  assert.ok(Math.abs(made.secs - events[0].secs - events[1].secs) < 0.3, JSON.stringify(made));
  assert.ok(fs.existsSync(made.path));
  const holdsUpRestart = async () => (await page("invoke('update_get')")).runs.some((name) => name.includes('highlight'));
  assert.equal(await holdsUpRestart(), false);
  await replay('star', {id: events[2].id});
  assert.equal(await holdsUpRestart(), true, 'a highlight that came after the export');
});
