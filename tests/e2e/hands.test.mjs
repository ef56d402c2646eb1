// What the operator holds in his hands: a remote-controlled camera moves as long as he holds something for it, whatever
// happens meanwhile, and a fader mixes pictures.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {StandInCamera} from './camera.mjs';
import {startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, cameras;
const page = (script) => zuno.evaluate('main', `(async () => { ${script} })()`);
const waitFor = (script) => zuno.waitFor('main', script, 30000);
const mouse = (...args) => execFileSync('xdotool', args.map(String), {env: desktop.env});
const stop = ['8101060101010303ff', '8101040700ff'];
const consoleWindow = () => mouse('search', '--name', '^Zuno .* - ').toString().trim().split('\n')[0];

async function select(camera) {
  await page(`if (!$('dlgPtz').open) openPtz(); $('ptzCam').value = '${camera.entry.id}'; $('ptzCam').onchange()`);
  await waitFor(`!$('ptzArrows').children[1].disabled`);
  camera.received.length = 0;
}
async function pointAt(script) {
  const place = await page(`const at = ${script}.getBoundingClientRect(), window = await windowRect();
    return { x: window.x + at.left + at.width / 2, y: window.y + at.top + at.height / 2 }`);
  mouse('mousemove', place.x, place.y);
}
async function push(camera) {
  await select(camera);
  await page(`$('ptzArrows').children[3].focus()`);  // which that arrow loses now
  await pointAt(`$('ptzArrows').children[1]`);
  mouse('mousedown', 1);
  await until(() => camera.moves, 'it turns');
}
// A stick that stays pushed, as the page sees it. No machine that runs tests has one.
async function pushStick(camera) {
  await select(camera);
  await page(`window.stick = { connected: true, index: 0, id: 'Stick', buttons: [], pan: 0,
      get axes() { this.isRead = true; return [this.pan, 0, 0, 0]; } };
    navigator.getGamepads = () => [stick];
    if (!$('ptzPadOn').checked) $('ptzPadOn').click();
    dispatchEvent(new Event('gamepadconnected'));`);
  await waitFor('stick.isRead');  // at rest: from then on it counts
  await page('stick.pan = 1');
  await until(() => camera.moves, 'it turns');
}
const standsStill = (camera, what) => until(() => !camera.moves, `it stands still: ${what}`, 10000);

before(async () => {
  cameras = await Promise.all(['tcp', 'udp', 'sony'].map((protocol) => StandInCamera.start(protocol)));
  desktop = await startDesktop();
  zuno = await startZuno(desktop);
  await waitFor('S.ready && S.engine');
  await page(`await invoke('ptz_set', { cams: ${JSON.stringify(cameras.map((camera) => camera.entry))} })`);
  await waitFor('S.show.ptz.length === 3');
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  for (const camera of cameras) await camera.stop();
});

test('it turns while an arrow is held, over every protocol', async () => {
  for (const camera of cameras) {
    await push(camera);
    mouse('mouseup', 1);
    await standsStill(camera, camera.protocol);
    await until(() => camera.received.at(-1) === stop[1], 'the whole Stop');
    assert.deepEqual(camera.received, ['8101060101080301ff', ...stop]);
  }
});

test('a camera that was restarted meanwhile gets its Stop', async () => {
  for (const camera of [cameras[0], cameras[2]]) {
    await push(camera);
    await camera.restart();
    mouse('mouseup', 1);
    await standsStill(camera, camera.protocol);
  }
});

test('a fader mixes also while the console is minimised', async () => {
  const colours = ['red', 'blue'].map((colour) => path.join(desktop.folder, `${colour}.png`));
  for (const file of colours) execFileSync('convert', ['-size', '640x360', `xc:${path.parse(file).name}`, file]);
  await page(`await invoke('add_sources', { paths: ${JSON.stringify(colours)} })`);
  await waitFor('S.show.cues.length === 2');
  await page(`await invoke('command', { ch: 0, cmd: 'Take', cueId: S.show.cues[0].id, transition: 'Cut' })`);
  await waitFor(`S.engine.program?.cue.displayName === 'red'`);
  await page(`await invoke('select_preview', { ch: 0, id: S.show.cues[1].id, index: null })`);
  await waitFor(`previewReady() && S.engine.preview.cue.displayName === 'blue'`);
  await zuno.evaluate('program-0', `window.places = []; listen('tbar', ({ pos }) => places.push(pos)); null`);
  const window = consoleWindow();
  mouse('windowminimize', window);
  await waitFor('document.hidden');
  const fader = (value) => page(`await invoke('function_run', { function: 'SetFader', input: 'midi:cc:0:7', value: '${value}' })`);
  await fader(51);
  await zuno.waitFor('program-0', 'places.includes(0.2)');
  await fader(255);
  await waitFor(`S.engine.program.cue.displayName === 'blue'`);
  await waitFor('tbar.value === 0');
  await page(`await invoke('select_preview', { ch: 0, id: S.show.cues[0].id, index: null })`);
  await waitFor(`previewReady() && S.engine.preview.cue.displayName === 'red'`);
  await zuno.evaluate('program-0', 'places.length = 0');
  await fader(254);
  await fader(0);
  await fader(102);
  await zuno.waitFor('program-0', 'places.includes(0.4)');
  assert.deepEqual(await zuno.evaluate('program-0', 'places.filter(pos => pos > 0.4)'), [], 'nothing jumps when it is pulled back');
  await fader(0);
  mouse('windowactivate', window);
  await waitFor('!document.hidden');
});

test('nobody has to let go when the console is minimised, loaded anew or closed', async () => {
  const [camera] = cameras;
  const window = consoleWindow();
  await pushStick(camera);
  mouse('windowminimize', window);
  await standsStill(camera, 'minimised');
  mouse('windowactivate', window);
  await waitFor('!document.hidden');

  await pushStick(camera);
  await page('setTimeout(() => location.reload(), 0)');
  await standsStill(camera, 'loaded anew');
  await waitFor('window.S?.ready && S.show.ptz.length === 3');

  await pushStick(camera);
  await page(`setTimeout(() => invoke('quit_app'), 0)`).catch(() => {});  // the page may go before it answers
  await standsStill(camera, 'closed');
  assert.equal(await zuno.exitCode(), 0);
});
