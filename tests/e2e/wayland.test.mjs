// GNOME on Wayland shows its monitors, and the windows of programs that speak Wayland, only to whom its user has allowed.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {missingForGnome, startGnome} from './gnome.mjs';
import {startZuno, until} from './zuno.mjs';

const missing = missingForGnome();
const skip = missing.length ? `${missing.join(', ')} missing` : false;
const data = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-wayland-'));
const second = [1920, 0, 1280, 720];
let gnome, zuno;

before(async () => {
  if (skip) return;
  gnome = await startGnome();
  zuno = await startZuno(gnome, {data});
});
after(async () => {
  await zuno?.stop();
  await gnome?.stop();
  fs.rmSync(data, {recursive: true, force: true, maxRetries: 50});
});

const call = (command, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(command)}, ${JSON.stringify(args)})`);
const cue = async (name) => (await call('get_state')).show.show.cues.find((one) => one.displayName === name).id;
const status = async (name) => (await call('cue_source_info', {id: await cue(name)})).status;
const is = (seen, colour) => seen?.every((value, i) => Math.abs(value - colour[i]) < 12);
async function take(name) {
  await call('select_preview', {ch: 0, id: await cue(name), index: null});
  await call('command', {ch: 0, cmd: 'Take', transition: 'Cut'});
  await new Promise((resolve) => setTimeout(resolve, 160));  // sooner, the next press counts as a bouncing key
}
// The middle of the picture that Program plays.
async function onAir(colour) {
  let seen;
  await until(async () => {
    seen = await zuno.evaluate('program-0', `(() => {
      const video = document.querySelector('.layer video[data-live]'), canvas = document.createElement('canvas');
      if (!video?.videoWidth) return null;
      canvas.width = canvas.height = 2;
      const pen = canvas.getContext('2d');
      pen.drawImage(video, video.videoWidth / 2, video.videoHeight / 2, 2, 2, 0, 0, 2, 2);
      return [...pen.getImageData(0, 0, 1, 1).data].slice(0, 3);
    })()`);
    return is(seen, colour);
  }, `${colour} on air`).catch((problem) => { throw new Error(`${problem.message}: ${seen}`); });
}

test('a monitor is an input once the desktop has asked for it', {skip}, async () => {
  gnome.paint('second', second, [200, 40, 40]);
  await call('add_stream', {url: 'desk://monitor/2', name: 'Screen 2'});
  await take('Screen 2');
  await until(async () => (await status('Screen 2')).includes('Choose screen 2 (1280×720)'), 'the question is explained');
  await gnome.share(1);  // the wrong one
  await gnome.share(2);
  await onAir([200, 40, 40]);
  gnome.paint('second', second, [40, 160, 40]);
  await onAir([40, 160, 40]);
});

test('a recording of the same monitor has its picture, and nobody is asked again', {skip}, async () => {
  const {config, monitors} = await call('cast_get');
  Object.assign(config.recorders[0], {source: monitors[1].id, folder: data});
  await call('cast_set', {config, clearKeys: null});
  await call('cast_record', {on: true});
  const recording = async () => (await call('cast_get')).status.outputs.find((output) => output.kind === 'recording');
  await until(async () => (await recording()).secs > 2, 'it runs');
  const {state, path: file} = await recording();
  assert.equal(state, 'live');
  await call('cast_record', {on: false});
  const pixel = execFileSync('ffmpeg', ['-v', 'error', '-ss', '1', '-i', file, '-vf', 'crop=2:2', '-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-']);
  assert.ok(is([...pixel.subarray(0, 3)], [40, 160, 40]), `${[...pixel.subarray(0, 3)]}`);
  assert.equal(gnome.window('Screen Share'), undefined);
});

test('an unplugged monitor comes back by itself', {skip}, async () => {
  gnome.connect(1);
  await until(async () => (await status('Screen 2')).includes('not connected'), 'it is gone');
  gnome.connect(2);
  gnome.paint('second', second, [40, 40, 200]);
  await onAir([40, 40, 200]);
  assert.equal(gnome.window('Screen Share'), undefined);
});

test('a PipeWire that has crashed and runs again brings the picture back', {skip}, async () => {
  gnome.stopPictures();
  await gnome.startPictures();
  gnome.paint('second', second, [160, 40, 160]);
  await onAir([160, 40, 160]);
  assert.equal(gnome.window('Screen Share'), undefined);
});

test('a window of a program that speaks Wayland is an input', {skip}, async () => {
  // The desktop knows a window again by its program.
  fs.mkdirSync(`${gnome.env.XDG_DATA_HOME}/applications`, {recursive: true});
  fs.writeFileSync(`${gnome.env.XDG_DATA_HOME}/applications/notes.desktop`, '[Desktop Entry]\nType=Application\nName=Notes\nExec=notes\n');
  const script = `import gi; gi.require_version('Gtk', '3.0'); from gi.repository import GLib, Gtk, Gdk; GLib.set_prgname('notes')
window = Gtk.Window(title='Notes'); window.set_default_size(600, 400); window.override_background_color(0, Gdk.RGBA(0.8, 0.8, 0.1, 1))
window.show_all(); Gtk.main()`;
  gnome.start('/usr/bin/python3', ['-c', script], {GDK_BACKEND: 'wayland'});
  await until(() => gnome.window('Notes'), 'its window');
  const sources = await call('screen_sources');
  assert.equal(sources.at(-1).url, 'desk://window/');
  await call('add_stream', {url: 'desk://window/My notes', name: 'Notes'});
  await gnome.share(2);  // below the console
  await take('Notes');
  await onAir([204, 204, 26]);
});

test('after a restart everything is there without a question', {skip}, async () => {
  await take('Screen 2');
  await onAir([160, 40, 160]);
  await zuno.stop();
  zuno = await startZuno(gnome, {data});
  await take('Screen 2');
  await onAir([160, 40, 160]);
  await take('Notes');
  await onAir([204, 204, 26]);
  assert.equal(gnome.window('Screen Share'), undefined);
});

test('what is refused says what to do, and is not recorded', {skip}, async () => {
  await call('add_stream', {url: 'desk://monitor/1', name: 'Screen 1'});
  await gnome.share(0);
  await call('select_preview', {ch: 0, id: await cue('Screen 1'), index: null});
  await until(async () => (await status('Screen 1')).includes('choose it again'), 'the reason');
  const {config, monitors} = await call('cast_get');
  config.recorders[0].source = monitors[0].id;
  await call('cast_set', {config, clearKeys: null});
  await gnome.share(0);
  await assert.rejects(call('cast_record', {on: true}), /choose it again/);
  await call('recheck');
  await gnome.share(1);
  await until(async () => (await status('Screen 1')).endsWith('1920x1080'), 'its picture');
});
