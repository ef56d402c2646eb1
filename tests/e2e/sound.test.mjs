// The sound of Program in recordings: at the right level, with its picture, and through the loss of the sound server.
import assert from 'node:assert/strict';
import {execFileSync, spawn, spawnSync} from 'node:child_process';
import {once} from 'node:events';
import fs from 'node:fs';
import http from 'node:http';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {freePort, removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const monitors = [{name: 'console', x: 0, y: 0, w: 1280, h: 720}, {name: 'stage', x: 1280, y: 0, w: 640, h: 360}];
let desktop, zuno, folder;
const call = (name, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(name)}, ${JSON.stringify(args)})`);
const inFolder = (name) => path.join(folder, name);

const video = () => zuno.evaluate('program-0', `(() => {
  const video = document.querySelector('video');
  return video && {time: video.currentTime, src: video.src};
})()`);

async function playOnProgram(file) {
  await call('add_sources', {paths: [file]});
  const {cues} = (await call('get_state')).show.show;
  await call('select_preview', {ch: 0, id: cues.at(-1).id, index: null});
  await call('command', {ch: 0, cmd: 'Take', transition: null});
  await zuno.waitFor('main', `S.chans[0].program?.cue.id === '${cues.at(-1).id}'`);
  await until(async () => {
    const {time, src} = await video() ?? {};
    return src?.includes(path.basename(file)) && time > 0.5;
  }, `${file} plays`, 20000);
}

const recorded = () => call('cast_get').then(({status}) => status.outputs[0]?.secs ?? 0);
async function startRecording(name) {
  const {config} = await call('cast_get');
  config.recorders.forEach((recorder, i) => {
    Object.assign(recorder, {enabled: i === 0, folder: inFolder('recordings'), source: 'pgm:0', namePattern: name});
    Object.assign(recorder.quality, {width: 640, height: 360, videoKbps: 1000, keyframeSecs: 1});
  });
  await call('cast_set', {config, clearKeys: null});
  await call('cast_record', {on: true});
}
async function record(name, secs) {
  await startRecording(name);
  await until(async () => await recorded() >= secs, 'the recording runs', 30000);
  await call('cast_record', {on: false});
  return inFolder(`recordings/${name}.mp4`);
}

// The mean level of one second of a file, in dBFS.
function level(file, second) {
  const measure = ['-hide_banner', '-ss', `${second}`, '-t', '1', '-i', file, '-af', 'volumedetect', '-f', 'null', '-'];
  const {stderr} = spawnSync('ffmpeg', measure, {encoding: 'utf8'});
  return parseFloat(stderr.match(/mean_volume: (\S+)/)[1]);
}

// When the beeps come, and by how much each one comes after the flash that belongs to it, in milliseconds.
function findBeeps(file) {
  const read = (...args) => execFileSync('ffmpeg', ['-v', 'error', '-i', file, ...args, '-'], {maxBuffer: 2 ** 28});
  // Each picture at its own time: on a raster it would be up to half a picture beside it.
  const told = read('-vf', 'crop=64:64,format=gray,signalstats,metadata=print:key=lavfi.signalstats.YAVG:file=-', '-f', 'null').toString();
  const pictures = [...told.matchAll(/pts_time:(\S+)\n.*YAVG=(\S+)/g)].map(([, time, brightness]) => ({time: time * 1000, isWhite: brightness >= 120}));
  const bytes = read('-af', 'aresample=async=1:first_pts=0', '-ac', '1', '-f', 's16le', '-ar', '48000');
  const samples = new Int16Array(bytes.buffer, bytes.byteOffset, bytes.length >> 1);
  const beeps = [];
  for (let i = 0, quiet = 0; i < samples.length; i++, quiet++) {
    if (Math.abs(samples[i]) < 1500) continue;
    if (quiet > 9600) beeps.push(i / 48);
    quiet = 0;
  }
  const offsets = [];
  for (let i = 1; i < pictures.length; i++) {
    if (!pictures[i].isWhite || pictures[i - 1].isWhite) continue;
    const flash = pictures[i].time, beep = beeps.find((time) => Math.abs(time - flash) < 400);
    if (beep) offsets.push(beep - flash);
  }
  return {beeps, offsets: offsets.sort((a, b) => a - b)};
}

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-sound-'));
  fs.mkdirSync(inFolder('data'));
  fs.writeFileSync(inFolder('data/autosave.zushow'),
                   JSON.stringify({version: 2, name: 'Gala', cues: [], outputs: [{name: 'Stage', monitor: 'stage'}]}));
  fs.writeFileSync(inFolder('data/settings.json'), JSON.stringify({audioMaster: 50}));
  const make = (name, picture, sound) => execFileSync('ffmpeg', [
    '-v', 'error', '-f', 'lavfi', '-i', picture, '-f', 'lavfi', '-i', sound, '-t', '60',
    '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac', inFolder(name)]);
  make('tone.mp4', 'color=gray:s=320x180:r=30', "aevalsrc='0.5*sin(2*PI*440*t)|0.5*sin(2*PI*440*t)':s=48000");
  make('flash.mp4', "color=black:s=320x180:r=30,drawbox=color=white:t=fill:enable='lt(mod(n,30),3)'",
       "aevalsrc='0.5*sin(2*PI*1000*t)*lt(mod(t,1),0.1)|0':s=48000");
  await start(true);
});
async function start(sound) {
  desktop = await startDesktop({size: '1920x720', monitors, sound});
  zuno = await startZuno(desktop, {data: inFolder('data')});
}
async function stop() {
  await zuno?.stop();
  await desktop?.stop();
}
after(async () => {
  await stop();
  await removeFolder(folder);
});

// A page can be painted late but never early, so the most punctual flash tells where the sound lies. When the machine is
// so busy that the film stutters, there may be no punctual one.
function assertTogether({beeps, offsets}) {
  assert.ok(offsets.length >= 3, `${offsets}`);
  // Sound with another rate than it says would be 8 % too fast or too slow. A busy machine only makes single beeps late.
  const gaps = beeps.slice(1).map((time, i) => time - beeps[i]).sort((a, b) => a - b);
  const gap = gaps[gaps.length >> 1];
  assert.ok(gap > 950 && gap < 1050, `beeps every ${gaps} ms`);
  // Pictures are 33 ms apart: the film's and the recording's meet somewhere between, and single ones may be one too early.
  // Nobody notices less than 40.
  const [latest, middle, punctual] = [offsets[0], offsets[offsets.length >> 1], offsets.at(-1)];
  const stutters = punctual - latest > 34;
  assert.ok(stutters ? punctual <= 40 : middle <= 40 && punctual >= -40, `${offsets} ms`);
}

test('a flash and its beep lie together in the file', async () => {
  await playOnProgram(inFolder('flash.mp4'));
  assertTogether(findBeeps(await record('flash', 8)));
});

test('they do so in streams, too', async () => {
  await playOnProgram(inFolder('flash.mp4'));
  const addresses = [`rtmp://127.0.0.1:${await freePort()}/live/key`, `srt://127.0.0.1:${await freePort()}`];
  const files = [inFolder('rtmp.mkv'), inFolder('srt.mkv')];
  const receivers = [['-listen', '1', '-i', addresses[0]], ['-i', `${addresses[1]}?mode=listener`]].map((input, i) =>
    spawn('ffmpeg', ['-v', 'error', ...input, '-c', 'copy', '-y', files[i]], {stdio: 'ignore'}));
  const {config} = await call('cast_get');
  config.streams.forEach((stream, i) => Object.assign(stream, {
    enabled: i < 2, url: addresses[i] ?? '', sameAsRecord: false,
    quality: {...stream.quality, width: 640, height: 360, videoKbps: 1000, keyframeSecs: 1},
  }));
  await call('cast_set', {config, clearKeys: null});
  try {
    await call('cast_stream', {on: true});
    const outputs = async () => (await call('cast_get')).status.outputs;
    const sent = async () => (await outputs()).filter(({id, bytes}) => id.startsWith('stream:') && bytes > 1e6);
    await until(async () => (await sent()).length === 2, 'both streams run for 8 s', 60000);
    await call('cast_stream', {on: false});
    await until(() => receivers.every(({exitCode}) => exitCode !== null), 'the receivers have everything', 20000);
  } finally {
    receivers.forEach((receiver) => receiver.kill('SIGKILL'));
  }
  for (const file of files) assertTogether(findBeeps(file));
});

test('a tone is in the file at the level of the master fader, a muted video is not', async () => {
  await playOnProgram(inFolder('tone.mp4'));
  // Half scale is -9 dBFS on average, the fader takes another 6.
  const file = await record('tone', 4);
  const loud = Math.max(...[0.5, 1.3, 2.1].map((second) => level(file, second)));  // gaps make it quieter, nothing louder
  assert.ok(Math.abs(loud + 15) < 0.7, `${loud} dB`);

  const mute = (on) => call('video_ctl', {ch: 0, program: true, op: {op: 'mute', on}, cue: null});
  await mute(true);
  await zuno.waitFor('program-0', "document.querySelector('video').muted");
  assert.ok(level(await record('muted', 3), 1) < -80);
  await mute(false);
  await zuno.waitFor('program-0', "!document.querySelector('video').muted");
});

async function outlastSoundServer(name, lose = () => desktop.stopSound(), regain = () => desktop.startSound()) {
  await startRecording(name);
  await until(async () => await recorded() >= 2, 'the recording runs', 30000);
  await lose();
  const lost = await recorded();
  const {time} = await video();
  await until(async () => (await video()).time > time + 1, 'the video plays on', 20000);
  await until(async () => await recorded() >= lost + 4, 'the recording goes on', 30000);
  await regain();
  const streams = () => spawnSync('pactl', ['list', 'sink-inputs'], {env: desktop.env, encoding: 'utf8'}).stdout;
  await until(() => streams().includes('QtWebEngineProc'), 'the sound is back', 20000);
  const back = await recorded();
  await until(async () => await recorded() >= back + 4, 'the recording goes on', 30000);
  await call('cast_record', {on: false});
  const file = inFolder(`recordings/${name}.mp4`);
  const heard = [0.5, lost + 2, back + 2].map((second) => level(file, second));
  assert.ok(heard[0] > -20 && heard[1] < -60 && heard[2] > -20, `${heard} dB`);
}

test('a recording and its video outlast the sound server, and the sound comes back with it', async () => {
  await outlastSoundServer('lost');
});

test('they outlast one that hangs', async (t) => {
  if (!desktop.soundServer) return t.skip('PulseAudio is not installed');
  const signal = (name) => () => desktop.soundServer.kill(name);
  await outlastSoundServer('hangs', signal('SIGSTOP'), signal('SIGCONT'));
});

test('they do so with PipeWire, too', async () => {
  await stop();
  await start('pipewire');
  await playOnProgram(inFolder('tone.mp4'));
  await outlastSoundServer('lost-pipewire');
});

test('a film in a web page plays on without the sound server', async () => {
  const server = http.createServer((request, answer) => {
    if (request.url === '/') return answer.end('<!doctype html><video src="tone.mp4" autoplay loop></video>');
    const bytes = fs.readFileSync(inFolder('tone.mp4')), {length} = bytes;
    const from = parseInt(request.headers.range?.slice(6) ?? 0);
    answer.writeHead(206, {'Content-Type': 'video/mp4', 'Content-Range': `bytes ${from}-${length - 1}/${length}`});
    answer.end(bytes.subarray(from));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${server.address().port}/`;
  const time = () => zuno.evaluate(url, "document.querySelector('video').currentTime").catch(() => 0);
  try {
    await call('add_canva', {url, name: 'Page'});
    const {cues} = (await call('get_state')).show.show;
    await call('command', {ch: 0, cmd: 'Take', transition: null, cueId: cues.at(-1).id});
    await until(async () => await time() > 0.5, 'the film plays', 20000);
    await desktop.stopSound();
    const lost = await time();
    await until(async () => await time() > lost + 1, 'the film plays on', 20000);
  } finally {
    server.closeAllConnections();
    server.close();
  }
});
