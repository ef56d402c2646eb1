// The mixer in the operator's hand: a microphone beside a video, in the panel and in recordings.
import assert from 'node:assert/strict';
import {execFileSync, spawn, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {fileURLToPath} from 'node:url';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const monitors = [{name: 'console', x: 0, y: 0, w: 1280, h: 720}, {name: 'stage', x: 1280, y: 0, w: 640, h: 360}];
let desktop, zuno, folder, voice;
const call = (name, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(name)}, ${JSON.stringify(args)})`);
const inFolder = (name) => path.join(folder, name);

const pactl = (...args) => execFileSync('pactl', args, {env: desktop.env, encoding: 'utf8'}).trim();
const plug = () => pactl('list', 'short', 'modules').match(/(\d+)\s+module-remap-source\s+(.*)/);

const input = async () => (await call('mixer_get')).inputs[0];
const setInput = (values) => call('audio_input_set', {id: microphone, ...values});
const strip = (test) => zuno.waitFor('main', `(() => { const s = document.querySelector('.mix-strip[data-id="in:${microphone}"]');
  return s && (${test}); })()`);
let microphone;

async function takeToAir(name) {
  const cue = (await call('get_state')).show.show.cues.find((one) => one.displayName.startsWith(name));
  // With the input it waits for a film that opens slowly; a plain TAKE would be refused.
  await call('command', {ch: 0, cmd: 'Take', transition: null, cueId: cue.id});
  return cue.id;
}

const recorded = () => call('cast_get').then(({status}) => status.outputs[0]?.secs ?? 0);
async function startRecording(name) {
  const {config} = await call('cast_get');
  config.recorders.forEach((recorder, i) => {
    Object.assign(recorder, {enabled: i === 0, folder: inFolder('recordings'), source: 'pgm:0', namePattern: name, multitrack: true});
    Object.assign(recorder.quality, {width: 640, height: 360, videoKbps: 1000, keyframeSecs: 1});
  });
  await call('cast_set', {config, clearKeys: null});
  await call('cast_record', {on: true});
}
const recordUntil = (secs) => until(async () => await recorded() >= secs, 'the recording runs', 30000);
async function record(name) {
  await startRecording(name);
  await recordUntil(3);
  await call('cast_record', {on: false});
  return inFolder(`recordings/${name}.mp4`);
}

// The mean level of a tone in one second of a track, in dBFS. The first track is the mix, then the microphones, then the
// program's sound. The video plays 440 Hz, the voice is 2 kHz.
const video = 440, speech = 2000;
function level(file, track, tone, second = 1) {
  const filter = `bandpass=f=${tone}:width_type=h:w=60,bandpass=f=${tone}:width_type=h:w=60,volumedetect`;
  const measure = ['-hide_banner', '-ss', `${second}`, '-t', '1', '-i', file, '-map', `0:a:${track}`, '-af', filter, '-f', 'null', '-'];
  return parseFloat(spawnSync('ffmpeg', measure, {encoding: 'utf8'}).stderr.match(/mean_volume: (\S+)/)[1]);
}
const duration = (file) =>
  Number(execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', file], {encoding: 'utf8'}));
// A machine with too much to do loses some of the sound.
const near = (measured, expected) => assert.ok(Math.abs(measured - expected) < 3, `${measured} dB, expected ${expected}`);

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-mixer-'));
  fs.mkdirSync(inFolder('data'));
  fs.writeFileSync(inFolder('data/autosave.zushow'),
                   JSON.stringify({version: 2, name: 'Gala', cues: [], outputs: [{name: 'Stage', monitor: 'stage'}]}));
  fs.writeFileSync(inFolder('data/settings.json'), JSON.stringify({audioMasterMute: true}));
  const tone = (hertz) => ['-f', 'lavfi', '-i', `aevalsrc='0.1*sin(2*PI*${hertz}*t)|0.1*sin(2*PI*${hertz}*t)':s=48000`, '-t', '400'];
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=gray:s=320x180:r=30', ...tone(video), '-c:v', 'libx264',
                          '-preset', 'ultrafast', inFolder('music.mp4')]);
  execFileSync('ffmpeg', ['-v', 'error', ...tone(speech), inFolder('voice.wav')]);
  desktop = await startDesktop({size: '1920x720', monitors, sound: true});
  voice = spawn('paplay', ['--latency-msec=20', '--device=room', inFolder('voice.wav')], {env: desktop.env, stdio: 'ignore'});
  zuno = await startZuno(desktop, {data: inFolder('data')});
  await call('add_sources', {paths: [inFolder('music.mp4')]});
  await call('add_generated', {kind: 'colour', color: '#1d4ed8', color2: '', name: 'Blue'});
});
after(async () => {
  voice?.kill();
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('a Master that was left muted says so, and one click brings the sound back', async () => {
  const mute = `document.querySelector('.mix-strip.master .mute')`;
  await zuno.waitFor('main', `${mute}?.classList.contains('on')`);
  await zuno.evaluate('main', `${mute}.click()`);
  await until(async () => !(await call('mixer_get')).masterMute, 'the Master is heard');
});

test('a page that only lies over Preview is not heard', async () => {
  await zuno.evaluate('main', `window.alertBox = new AudioContext(); window.tone = alertBox.createOscillator();
    tone.connect(alertBox.destination); tone.start(); 0`);
  for (let look = 0; look < 20; look++) {
    await zuno.waitFor('main', `alertBox.currentTime > ${look / 10}`);
    assert.ok((await call('mixer_get')).appPeak < 0.001);
  }
  await zuno.evaluate('main', 'alertBox.close(); 0');
});

test('a microphone is recorded at its fader beside the video, and alone on its own track', async () => {
  const [device] = await call('audio_devices');
  microphone = (await call('audio_input_add', {deviceId: device.id, name: 'Host'})).inputs.at(-1).id;
  await setInput({volume: 50});
  await strip(`parseInt(s.querySelector('.meter i').style.height) < 80`);
  await takeToAir('music');
  await until(async () => (await call('mixer_get')).appPeak > 0.05, 'the video is heard', 20000);
  const file = await record('both');
  near(level(file, 0, speech), -29);  // a tenth of full scale is -23 dBFS on average, the fader takes 6
  near(level(file, 0, video), -23);
  near(level(file, 1, speech), -29);
  assert.ok(level(file, 1, video) < -60);
  assert.ok(level(file, 2, speech) < -60);
});

test('music is lowered while somebody speaks', async () => {
  const duck = {enabled: true, triggers: [microphone], amountDb: -20, thresholdDb: -40, releaseMs: 300, duckApp: true, duckInputs: true};
  await call('mixer_duck', {duck});
  await until(async () => (await call('mixer_get')).ducking, 'the music is lowered');
  const file = await record('ducked');
  near(level(file, 0, speech, 2), -29);
  near(level(file, 0, video, 2), -43);
  await call('mixer_duck', {duck: {...duck, enabled: false}});
});

test('a microphone opens and closes with the input that it follows', async () => {
  const {fx} = await input();
  const {cues} = (await call('get_state')).show.show;
  await call('audio_input_fx', {id: microphone, fx, follow: cues.find((cue) => cue.displayName === 'Blue').id, save: true});
  assert.ok((await input()).heldOff);
  await strip(`s.classList.contains('dim') && s.classList.contains('follow')`);
  await takeToAir('Blue');
  await until(async () => !(await input()).heldOff, 'the microphone is open');
  await takeToAir('music');
  await until(async () => (await input()).heldOff, 'the microphone is closed');
  const overlay = {ch: 0, slot: 0, preview: false, cueId: cues.find((cue) => cue.displayName === 'Blue').id};
  await call('overlay_toggle', overlay);
  await until(async () => !(await input()).heldOff, 'the microphone is open with an overlay');
  await call('overlay_toggle', overlay);
  await until(async () => (await input()).heldOff, 'the microphone is closed with the overlay');
  await call('audio_input_fx', {id: microphone, fx, follow: null, save: true});
});

test('a microphone that is unplugged while recording is heard again when it is back', async () => {
  await startRecording('unplugged');
  await recordUntil(2);
  const [, number, words] = plug(), before = zuno.log().length;
  const told = () => zuno.log().slice(before).filter((line) => line.includes('audio input mic: ')).length;
  pactl('unload-module', number);
  await strip(`s.classList.contains('dim')`);
  await until(() => told() === 1, 'the log names the microphone');
  const gone = await recorded();
  await recordUntil(gone + 3);
  pactl('load-module', 'module-remap-source', ...words.trim().split(' '));
  await until(async () => (await input()).peak > 0.04, 'the microphone is heard');
  const back = await recorded();
  await recordUntil(back + 4);
  await call('cast_record', {on: false});
  const file = inFolder('recordings/unplugged.mp4');
  near(level(file, 0, speech, 0.5), -29);
  assert.ok(level(file, 0, speech, gone + 1) < -60);
  near(level(file, 0, speech, back + 2), -29);
  assert.equal(told(), 2);  // lost, and back
});

test('a plug-in is heard in a recording, and the voice goes on while its program crashes and hangs', async () => {
  // Half the gain, as the plug-in stores it: eight bytes for its sound, eight for its window.
  const bytes = Buffer.alloc(24);
  bytes[0] = bytes[12] = 8;
  for (const place of [4, 16]) bytes.writeDoubleLE(0.5, place);
  const gain = fileURLToPath(new URL('../../build/release/tests/Gain.vst3', import.meta.url));
  const vst = [{path: gain, name: '', state: bytes.toString('base64'), bypass: false}];
  await setInput({volume: 100});
  await until(async () => (await input()).peak > 0.08, 'the whole voice is heard');
  await call('audio_input_fx', {id: microphone, fx: {...(await input()).fx, vst}, follow: null, save: true});
  const processes = () => spawnSync('pgrep', ['-P', `${zuno.child.pid}`, 'zuno-plugins'], {encoding: 'utf8'}).stdout.trim();
  const half = async () => Math.abs((await input()).peak - 0.05) < 0.01;
  await until(half, 'half the voice is heard');
  await startRecording('plugins');
  await recordUntil(2);
  const failures = [];
  for (const signal of ['SIGKILL', 'SIGSTOP']) {
    const before = processes();
    failures.push(await recorded());
    process.kill(Number(before), signal);
    await until(() => processes() && processes() !== before, 'the plug-ins start again', 10000);
    await until(half, 'half the voice is heard again', 10000);
    await recordUntil(await recorded() + 3);
  }
  await call('cast_record', {on: false});
  const file = inFolder('recordings/plugins.mp4');
  near(level(file, 1, speech, 0.7), -29);
  near(level(file, 1, speech, await duration(file) - 1.5), -29);
  for (const at of failures) assert.ok(level(file, 1, speech, at) > -32, `the voice is gone at ${at} s`);
  assert.equal(zuno.log().filter((line) => line.includes('The plug-ins of Host')).length, 2);
});

test('a fader stays in the hand during a take', async () => {
  await strip(`document.querySelector('.mix-strip[data-id="v0"]')`);
  const [x, top, height] = await strip(`(() => { const f = s.querySelector('.fader'); f.scrollIntoView();
    const {x, y, width, height} = f.getBoundingClientRect(); return [x + width / 2, y, height]; })()`);
  const window = execFileSync('xdotool', ['search', '--name', '^Zuno .* - '], {env: desktop.env, encoding: 'utf8'}).split('\n')[0];
  const mouse = (part, ...then) => execFileSync(
    'xdotool', ['mousemove', '--window', window, x, top + height * part, ...then].map(String), {env: desktop.env});
  mouse(0.3, 'mousedown', 1);
  await until(async () => Math.abs((await input()).volume - 70) < 10, 'the fader follows the mouse');
  await takeToAir('Blue');
  await strip(`!document.querySelector('.mix-strip[data-id="v0"]')`);
  mouse(0.9, 'mouseup', 1);
  await until(async () => (await input()).volume < 20, 'the fader follows the mouse');
});

test('a captured window is heard while it is on Program, and only then', async () => {
  const env = desktop.env;
  const player = spawn('paplay', [inFolder('voice.wav')], {env, stdio: 'ignore'}), window = spawn('xev', [], {env, stdio: 'ignore'});
  const level = async () => (await call('mixer_get')).appPeak;
  try {
    const own = ['-name', 'Event Tester', '-f', '_NET_WM_PID', '32c', '-set', '_NET_WM_PID', `${player.pid}`];
    await until(() => spawnSync('xprop', own, {env}).status === 0, 'the window opens');
    await call('add_stream', {url: 'desk://window/Event Tester', name: 'Window'});
    await takeToAir('Window');
    await until(async () => await level() > 0.05, 'the window is heard');
    await takeToAir('Blue');
    await until(async () => await level() < 0.001, 'the window is silent');
  } finally {
    player.kill();
    window.kill();
  }
});
