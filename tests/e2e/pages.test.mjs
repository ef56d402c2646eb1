// What the program's pages can rely on: files of the show, cameras, the operator's file dialogs, the keyboard.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, data;
const xdotool = (...args) => execFileSync('xdotool', args, {env: desktop.env, encoding: 'utf8'}).trim();

before(async () => {
  data = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-pages-'));
  desktop = await startDesktop();
  zuno = await startZuno(desktop, {data, args: ['--eval-nothing'], env: {ZUNO_FAKE_CAM: '1'}});
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(data);
});

test('a video of the show plays, seeks, and its pixels can be read', async () => {
  const file = path.join(data, 'cache', 'red then blue.mp4');
  const colours = ['red', 'blue'].flatMap((name) => ['-f', 'lavfi', '-i', `color=${name}:s=320x180:d=20:r=25`]);
  execFileSync('ffmpeg', ['-v', 'error', ...colours, '-filter_complex', 'concat=n=2', '-pix_fmt', 'yuv420p',
                          '-g', '25', file]);
  const seen = await zuno.evaluate('main', `(async () => {
    const video = document.createElement('video');
    const event = (name) => new Promise((go, fail) => {
      video.addEventListener(name, go, {once: true});
      video.onerror = () => fail(video.error.message);
    });
    video.crossOrigin = 'anonymous';
    video.src = fileAddress(${JSON.stringify(file)});
    await event('loadeddata');
    const canvas = new OffscreenCanvas(1, 1).getContext('2d');
    const shows = async (colour) => {
      for (let i = 0; i < 600; ++i, await new Promise(requestAnimationFrame)) {  // until the picture is there
        canvas.drawImage(video, 0, 0, 1, 1);
        const [red, , blue] = canvas.getImageData(0, 0, 1, 1).data;
        if (red + blue > 100 && colour === (red > blue ? 'red' : 'blue')) return true;
      }
      return false;
    };
    video.currentTime = 5;
    await event('seeked');
    const first = await shows('red');
    const sought = event('seeked');
    video.currentTime = 35;
    await sought;
    const second = await shows('blue');
    await video.play();  // without a gesture
    return [first, second, Math.round(video.duration), video.currentSrc === fileAddress(${JSON.stringify(file)})];
  })()`);
  assert.deepEqual(seen, [true, true, 40, true]);
});

test('a film cut shorter on the disk while it plays costs its end, not the program', async () => {
  const file = path.join(data, 'cache', 'long.wav');
  const header = Buffer.from('524946460000000b57415645666d74201000000001000200' + '80bb000000ee0200' + '04001000' + '64617461' + '0000000b', 'hex');
  fs.writeFileSync(file, header);
  fs.truncateSync(file, 180e6);
  await zuno.evaluate('main', `new Promise((go) => {
    window.film = new Audio(fileAddress(${JSON.stringify(file)}));
    film.onloadeddata = go;
  }).then(() => film.duration)`);
  fs.truncateSync(file, 1000);
  await zuno.evaluate('main', 'new Promise((go) => { film.onerror = go; if (film.error) go(); film.currentTime = 900; }).then(() => 0)');
  assert.equal(await zuno.evaluate('main', "invoke('get_language')"), 'en');
});

test('cameras are given to our pages without a question', async () => {
  const kinds = await zuno.evaluate('main', `(async () => {
    const stream = await navigator.mediaDevices.getUserMedia({video: true, audio: true});
    const kinds = stream.getTracks().map((track) => track.kind).sort();
    stream.getTracks().forEach((track) => track.stop());
    return kinds;
  })()`);
  assert.deepEqual(kinds, ['audio', 'video']);
});

test('two cameras of one model are two inputs, also in a page that knows them by other ids, or when one is unplugged', async () => {
  const opened = await zuno.evaluate('main', `(async () => {
    const {mediaDevices} = navigator, ids = ['left', 'right'], opened = [];
    mediaDevices.enumerateDevices = async () => ids.map((deviceId) => ({kind: 'videoinput', label: 'Card', deviceId}));
    mediaDevices.getUserMedia = async ({video: {deviceId}}) => {
      if (!ids.includes(deviceId?.exact)) throw new Error('no such device');
      opened.push(deviceId.exact);
      return new MediaStream();
    };
    const cameras = await ZunoCam.list(), video = document.createElement('video');
    for (const {label} of cameras) ZunoCam.attach(video, {label, deviceId: 'of another page'});
    const until = async (holds) => {
      for (let i = 0; i < 500 && !holds(); ++i) await new Promise((done) => setTimeout(done, 20));
    };
    await until(() => opened.length === 2);
    ids.shift();
    ZunoCam.attach(video, {label: 'Card', deviceId: 'left'});
    await until(() => video.dataset.camError || opened.length > 2);
    ZunoCam.detach(video);
    delete mediaDevices.enumerateDevices;
    delete mediaDevices.getUserMedia;
    return opened;
  })()`);
  assert.deepEqual(opened, ['left', 'right']);
});

test('the operator chooses a file', async () => {
  const file = path.join(data, 'cache', 'a picture.png');
  fs.writeFileSync(file, '');
  const wish = {title: 'Choose', defaultPath: path.dirname(file), filters: [{name: 'Pictures', extensions: ['png']}]};
  const pick = (answer = 'picked') => zuno.evaluate('main',
    `window.${answer} = undefined; pickFiles(${JSON.stringify(wish)}).then((paths) => { window.${answer} = paths; }); 0`);
  // The process whose dialog has the keyboard.
  const dialog = () => {
    try { return +xdotool('getwindowfocus', 'getwindowname', 'getwindowpid').match(/^Choose\n(\d+)$/)[1]; } catch { return 0; }
  };
  await pick();
  await until(dialog, 'the dialog');
  xdotool('key', 'Escape');
  assert.deepEqual(await zuno.waitFor('main', 'window.picked'), []);
  // One that hangs over a drive that has gone away holds up nobody, and makes room for the next.
  await pick('hanging');
  const hung = await until(dialog, 'the dialog');
  process.kill(hung, 'SIGSTOP');
  await pick();
  assert.deepEqual(await zuno.waitFor('main', 'window.hanging'), []);
  await until(() => ![0, hung].includes(dialog()), 'the next dialog');
  xdotool('type', path.basename(file));
  xdotool('key', 'Return');
  assert.deepEqual(await zuno.waitFor('main', 'window.picked'), [file]);
});

test('a busy console does not stall Program', async () => {
  await zuno.waitFor('program-0', '1');
  const busy = zuno.evaluate('main', 'for (;;);').catch(() => {});
  const answer = zuno.evaluate('program-0', 'new Promise(requestAnimationFrame)');
  const limit = new Promise((go) => setTimeout(go, 30000, false).unref());
  assert.ok(await Promise.race([answer, limit]), 'Program waits for the console');
  await (await zuno.page('main')).send('Runtime.terminateExecution');
  await busy;
});
