// What screens send by themselves, seen by receivers in the network: stand-ins for the makers' libraries carry it.
import assert from 'node:assert/strict';
import {execFileSync, spawn} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {fileURLToPath} from 'node:url';
import {freePort, removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const standin = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../../build/release/standin');
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-sends-'));
const colours = {red: [255, 0, 0], lime: [0, 255, 0], blue: [0, 0, 255]};
const env = {ZUNO_NDI_DLL: `${standin}/libndi.so.6`, ZUNO_OMT_DLL: `${standin}/libomt.so`, ZUNO_STANDIN_DIR: folder,
             ZUNO_CARD_STANDIN: `${folder}/card`};
const watchers = [];
let desktop, zuno;

const call = (command, args = {}) =>
  zuno.evaluate('main', `invoke(${JSON.stringify(command)}, ${JSON.stringify(args)})`);
const state = () => call('get_state');
const cueId = async (name) => (await state()).show.show.cues.find((cue) => cue.displayName === name).id;
const send = async () => (await call('cast_get')).status;

async function change(ch, settings) {
  await call('set_output', {ch, settings: {...(await state()).outputs[ch].settings, ...settings}});
  await call('outputs_sync');
}
async function take(ch, name) {
  await call('select_preview', {ch, id: await cueId(name), index: null});
  await call('command', {ch, cmd: 'Take', transition: 'Cut'});
}

// Receives a source; `seen` holds all pictures that differed from the one before.
function watch(name) {
  const child = spawn(`${standin}/watch-source`, [name], {env: {...process.env, ZUNO_STANDIN_DIR: folder}});
  const watcher = {seen: [], end: () => child.kill(), last: () => watcher.seen.at(-1)};
  let rest = '';
  child.stdout.on('data', (text) => {
    const lines = (rest + text).split('\n');
    rest = lines.pop();
    watcher.seen.push(...lines.map((line) => JSON.parse(line)));
  });
  watchers.push(watcher);
  return watcher;
}
const is = (colour) => (picture) => picture?.colour.every((part, i) => Math.abs(part - colours[colour][i]) < 50);

before(async () => {
  for (const name of Object.keys(colours)) {
    execFileSync('convert', ['-size', '1920x1080', `xc:${name}`, `PNG24:${folder}/${name}.png`]);
  }
  desktop = await startDesktop({sound: true});
  zuno = await startZuno(desktop, {env, data: `${folder}/data`});
  await call('add_sources', {paths: Object.keys(colours).map((name) => `${folder}/${name}.png`)});
});
after(async () => {
  for (const watcher of watchers) watcher.end();
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('every screen sends its own picture and overlays, also while others are removed', async () => {
  await call('add_output');
  await call('add_output');
  await call('set_output_size', {width: 1280, height: 720, fps: 25});
  for (const [ch, colour] of Object.keys(colours).entries()) {
    await take(ch, colour);
    await change(ch, {ndi: true, ndiName: `Screen ${colour}`});
  }
  const {config} = await call('cast_get');
  await call('cast_set', {config: {...config, ndiName: 'Chosen', ndiSource: 'pgm:1'}, clearKeys: null});
  await call('cast_ndi', {on: true});
  const chosen = watch('Chosen');
  await until(() => is('lime')(chosen.last()), 'the picture of the NDI button arrives');
  const receivers = Object.fromEntries(Object.keys(colours).map((colour) => [colour, watch(`Screen ${colour}`)]));
  for (const [colour, receiver] of Object.entries(receivers)) {
    await until(() => is(colour)(receiver.last()), `${colour} arrives`);
    assert.equal(receiver.last().size, '1280x720');
  }
  const overlay = async (name) => call('function_run', {function: name, input: await cueId('blue'), value: ''});
  await overlay('OverlayInput1In');
  await until(() => is('blue')(receivers.red.last()), 'its overlay arrives');
  await overlay('OverlayInput1Off');
  await until(() => is('red')(receivers.red.last()), 'and goes');
  const secondsOfButton = async () => (await send()).outputs.find(({id}) => id === 'ndi').secs;
  const seconds = await until(secondsOfButton, 'its time is counted'); // anew each second
  const before = Object.fromEntries(Object.entries(receivers).map(([colour, {seen}]) => [colour, seen.length]));
  await call('remove_output', {ch: 0});
  await call('outputs_sync');
  await until(async () => (await send()).outputs.length === 3, 'its send ends');
  for (const colour of ['lime', 'blue']) {
    const pictures = receivers[colour].last().pictures;
    await until(() => receivers[colour].last().pictures > pictures + 25, `${colour} goes on`);
    assert.ok(receivers[colour].seen.slice(before[colour]).every(is(colour)), `${colour} shows nothing else`);
  }
  assert.ok(is('lime')(chosen.last()), 'the NDI button keeps to its screen');
  assert.ok(await secondsOfButton() >= seconds, 'without a new start');
  await call('cast_ndi', {on: false});
});

test('a card that is switched on after the program gets its picture', async () => {
  await change(0, {decklink: 'Stand-in', decklinkMode: '720p50'});
  await until(async () => (await send()).outputs.some(({state, error}) => state === 'error' && /not found/.test(error)), 'it is missed');
  fs.mkdirSync(env.ZUNO_CARD_STANDIN);
  await until(() => fs.statSync(`${env.ZUNO_CARD_STANDIN}/picture`, {throwIfNoEntry: false})?.size, 'it plays');
  await change(0, {decklink: ''});
});

test('a recording gets the frame rate of its dialog while screens send', async () => {
  const {config} = await call('cast_get');
  await call('cast_set', {config: {...config, fps: 50}, clearKeys: null});
  await call('cast_record', {on: true});
  const recording = () => send().then(({outputs}) => outputs.find(({kind}) => kind === 'recording'));
  await until(async () => (await recording())?.secs > 2, 'it records');
  const file = (await recording()).path;
  await call('cast_record', {on: false});
  const rate = execFileSync('ffprobe', ['-v', 'error', '-select_streams', 'v', '-show_entries', 'stream=r_frame_rate', '-of',
                                        'csv=p=0', file], {encoding: 'utf8'}).trim();
  assert.equal(rate, '50/1');
  assert.equal((await send()).outputs.length, 2);
});

test('SRT reaches a receiver with a passphrase, which stands in no log line and no state', async () => {
  const port = await freePort(), file = `${folder}/srt.ts`;
  const receiver = spawn('ffmpeg', ['-v', 'error', '-i', `srt://127.0.0.1:${port}?mode=listener&passphrase=correct-horse`, '-c',
                                    'copy', '-t', '2', '-y', file], {stdio: 'ignore'});
  await change(0, {srt: true, srtUrl: `srt://127.0.0.1:${port}?passphrase=correct-horse`});
  await until(() => receiver.exitCode !== null, 'two seconds arrive', 60000);
  const found = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'stream=codec_name,width', '-of', 'csv=p=0', file],
                             {encoding: 'utf8'});
  assert.match(found, /h264,1280/);
  assert.match(found, /aac/);
  assert.ok(!JSON.stringify(await send()).includes('correct-horse'));
  assert.ok(!zuno.log().some((line) => line.includes('correct-horse')));
  await change(0, {srt: false});
});

test('a stranger\'s show sends nothing by SRT before the operator has said yes', async () => {
  const file = `${folder}/stranger.zushow`;
  await call('save_show', {path: file});
  const show = JSON.parse(fs.readFileSync(file, 'utf8'));
  Object.assign(show.outputs[0], {srt: true, srtUrl: 'srt://127.0.0.1:9?passphrase=0123456789'});
  fs.writeFileSync(file, JSON.stringify(show));
  await call('open_show', {path: file});
  const question = "document.getElementById('dlgConfirm').open && document.getElementById('confirmText').textContent";
  const text = await zuno.waitFor('main', question) && await zuno.evaluate('main', question);
  assert.ok(text.includes('srt://127.0.0.1:9') && !text.includes('0123456789'), text);
  await call('outputs_sync');
  assert.ok(!(await send()).outputs.some(({kind}) => kind === 'screenStream'));
  await zuno.evaluate('main', "document.getElementById('confirmOk').click()");
  await until(async () => (await send()).outputs.some(({kind}) => kind === 'screenStream'), 'the stream starts');
});
