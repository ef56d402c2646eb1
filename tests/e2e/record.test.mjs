// Recording the show: what is in the files, and what happens when a disk or the program fails meanwhile.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const monitors = [{name: 'console', x: 0, y: 0, w: 1280, h: 720}, {name: 'stage', x: 1280, y: 0, w: 640, h: 360}];
let desktop, zuno, folder;
const call = (name, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(name)}, ${JSON.stringify(args)})`);
const inFolder = (name) => path.join(folder, name);

// Two recorders of small pictures; each entry changes one of them.
async function setRecorders(...changes) {
  const {config} = await call('cast_get');
  config.recorders.forEach((recorder, i) => {
    Object.assign(recorder, {enabled: i < changes.length, folder: inFolder('main')}, changes[i]);
    Object.assign(recorder.quality, {width: 640, height: 360, videoKbps: 1000, keyframeSecs: 1});
  });
  return call('cast_set', {config, clearKeys: null});
}
const outputs = async () => (await call('cast_get')).status.outputs;
const recorded = (id, secs) => until(async () => (await outputs()).find((o) => o.id === id)?.secs >= secs, `${id} runs`, 20000);

// The colour in the middle of a file's last picture, and of Program on its monitor.
function colourOf(file) {
  return [...execFileSync('ffmpeg', ['-v', 'error', '-sseof', '-0.5', '-i', file, '-vf', 'crop=2:2,scale=1:1', '-frames:v', '1',
                                     '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'])];
}
const colourOnStage = () => desktop.pixel(1600, 180);
const isRed = ([r, , b]) => r > 150 && b < 90;
const isBlue = ([r, , b]) => b > 150 && r < 90;

const cues = async () => (await call('get_state')).show.show.cues;
async function takeToAir(cue) {
  await call('select_preview', {ch: 0, id: cue.id, index: null});
  await call('command', {ch: 0, cmd: 'Take', transition: null});
}

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-record-'));
  fs.mkdirSync(inFolder('data'));
  fs.writeFileSync(inFolder('data/autosave.zushow'),
                   JSON.stringify({version: 2, name: 'Gala', cues: [], outputs: [{name: 'Stage', monitor: 'stage'}]}));
  desktop = await startDesktop({size: '1920x720', monitors});
  zuno = await startZuno(desktop, {data: inFolder('data')});
  await call('add_generated', {kind: 'colour', color: '#1d4ed8', color2: '', name: 'Blue'});
  await call('add_generated', {kind: 'colour', color: '#dc2626', color2: '', name: 'Red'});
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('Program is recorded with its overlays, the clean feed without; the file plays as an input', async () => {
  const [blue, red] = await cues();
  await takeToAir(blue);
  await until(async () => isBlue(await colourOnStage()), 'blue on stage');
  await call('overlay_toggle', {ch: 0, slot: 0, preview: false, cueId: red.id});
  await until(async () => isRed(await colourOnStage()), 'the overlay on stage', 20000);

  await setRecorders({source: 'pgm:0', namePattern: '{show}_pgm'}, {source: 'clean:0', namePattern: '{show}_clean'});
  await call('cast_record', {on: true});
  await recorded('record:2', 2);
  assert.deepEqual((await call('cast_record', {on: false})).outputs, []);
  assert.ok(isRed(colourOf(inFolder('main/Gala_pgm.mp4'))));
  assert.ok(isBlue(colourOf(inFolder('main/Gala_clean.mp4'))));

  await call('overlay_clear', {ch: 0});
  await until(async () => isBlue(await colourOnStage()), 'the overlay off');
  await call('add_sources', {paths: [inFolder('main/Gala_pgm.mp4')]});
  await takeToAir((await cues()).at(-1));
  await until(async () => isRed(await colourOnStage()), 'the recording on stage', 20000);
});

test('a screen without a monitor is recorded as sharp as one with it', async () => {
  const stripes = inFolder('stripes.png');  // 3 pixels wide: in the console's small tile they would be grey
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', "color=s=1280x720,geq=lum='255*mod(floor(X/3),2)':cb=128:cr=128", '-frames:v', '1', stripes]);
  await call('add_sources', {paths: [stripes]});
  const {settings} = (await call('get_state')).outputs[0];
  await call('set_output', {ch: 0, settings: {...settings, monitor: ''}});
  await takeToAir(await until(async () => (await cues()).find((cue) => cue.source === stripes), 'the stripes are there'));
  await setRecorders({namePattern: 'sharp'});
  const {config} = await call('cast_get');
  Object.assign(config.recorders[0].quality, {width: 1280, height: 720, videoKbps: 6000});
  await call('cast_set', {config, clearKeys: null});
  await call('cast_record', {on: true});
  await recorded('record:1', 2);
  await call('cast_record', {on: false});
  await call('set_output', {ch: 0, settings});
  const row = execFileSync('ffmpeg', ['-v', 'error', '-sseof', '-0.5', '-i', inFolder('main/sharp.mp4'), '-vf', 'crop=60:2:600:300', '-frames:v', '1',
                                      '-f', 'rawvideo', '-pix_fmt', 'gray', '-']);
  assert.ok(Math.min(...row) < 60 && Math.max(...row) > 195, [...row.subarray(0, 12)].join());
});

test('a lost backup folder is reported at once and the main file goes on', async () => {
  await setRecorders({folder2: inFolder('backup'), namePattern: 'safe'});
  await call('cast_record', {on: true});
  await recorded('record:1', 1);
  assert.ok(fs.existsSync(inFolder('backup/safe.mp4')));
  fs.rmSync(inFolder('backup'), {recursive: true});
  const output = await until(async () => (await outputs()).find((o) => o.error), 'the loss is reported');
  assert.match(output.error, /backup\/safe\.mp4/);
  assert.equal(output.state, 'reconnecting');
  await recorded('record:1', output.secs + 2);
  await call('cast_record', {on: false});
  assert.ok(colourOf(inFolder('main/safe.mp4')).length);
});

test('the file of a killed program plays up to the last seconds', async () => {
  await setRecorders({namePattern: 'killed'});
  await call('cast_record', {on: true});
  await recorded('record:1', 5);
  await zuno.stop();
  const seconds = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', inFolder('main/killed.mp4')]);
  assert.ok(Number(seconds) > 3.5, `${seconds} s`);
  assert.ok(colourOf(inFolder('main/killed.mp4')).length);
});
