// A guest by video call, from a browser of its own: seen on several screens at once, muted wherever the operator mutes the
// input, and back after whatever breaks off.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {Page, listTargets} from './devtools.mjs';
import {openGuest} from './guest.mjs';
import {freePort, removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const monitors = [['DESK', 0, 1280, 900], ['LEFT', 1280, 640, 360], ['RIGHT', 1920, 640, 360]].map(([name, x, w, h]) => ({name, x, y: 0, w, h}));
const patience = 90000;
let desktop, data, zuno, link, cue, guest;
const call = (name, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(name)}, ${JSON.stringify(args)})`);
const state = async () => (await call('call_status', {source: cue.source})).state;
const isConnected = () => until(async () => await state() === 'connected', 'the guest is connected', patience);
const voice = async () => (await call('mixer_get')).inputs[0];
const isHeard = () => until(async () => (await voice()).peak > 0.02, 'the guest is heard', patience);  // beeps once a second
// The browser's made-up camera is green, the waiting page dark blue.
const isGreen = async (x) => { const [red, green, blue] = await desktop.pixel(x, 60); return green > 100 && red < 80 && blue < 80; };
const ownPage = async () => Page.open((await listTargets(zuno.port)).find(({url}) => url.includes('/callhost/')));
async function take(ch) {
  await call('select_preview', {ch, id: cue.id, index: null});
  await call('command', {ch, cmd: 'Take', transition: null});
}

before(async () => {
  data = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-data-'));
  desktop = await startDesktop({size: '2560x900', sound: true, monitors});
  zuno = await startZuno(desktop, {data});
  await zuno.evaluate('main', 'addOutput(), 0');
  await until(async () => (await call('get_state')).outputs.length === 2, 'two screens', patience);
  const {outputs} = await call('get_state');
  for (const [ch, monitor] of ['LEFT', 'RIGHT'].entries()) await call('set_output', {ch, settings: {...outputs[ch].settings, monitor}});
  link = await call('call_create', {room: 'testroomAAAA', key: 'testkeyAAAAAA', name: 'Anna', screen: 1});
  cue = (await call('get_state')).show.show.cues.at(-1);
  await zuno.waitFor('main', 'document.hasFocus()');
  await zuno.evaluate('main', `navigator.clipboard.writeText('${link}').then(() => 0)`);  // how the operator sends it
  guest = await openGuest(desktop, link, {more: ['--window-position=0,500', '--window-size=400,300']});
});
after(async () => {
  await guest?.close();
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(data);
});

test('one guest is on two screens, and sees the one that was chosen', async () => {
  await isConnected();  // before anybody has selected the input
  await take(0);
  await take(1);
  await until(async () => await isGreen(1400) && await isGreen(2040), 'both screens show the guest', patience);
  await guest.page.waitFor("ret.videoWidth >= 640 && ret.srcObject.getAudioTracks().length === 1", patience);
});

test('whoever mutes the input mutes the guest', async () => {
  await isHeard();
  const {config} = await call('remote_get'), httpPort = await freePort();
  await call('remote_set', {config: {...config, enabled: true, httpPort, tcpPort: await freePort()}});
  const run = (name) => fetch(`http://127.0.0.1:${httpPort}/api/?Function=${name}&Input=1`).then((answer) => answer.ok);
  assert(await run('AudioOff'));
  assert.equal((await voice()).muted, true);
  assert(await run('AudioOn'));
  await isHeard();
});

test('a guest on air is heard again when the strip was removed', async () => {
  const {id} = await voice();
  await call('audio_input_set', {id, volume: 40});
  await call('audio_input_remove', {id});
  await until(async () => (await voice())?.volume === 100, 'a new strip is there', patience);
  await isHeard();
});

test('a second person with the link waits, and the guest comes back after a reload, by a relay that was entered since', async () => {
  const own = await ownPage(), before = await own.evaluate('call');
  const second = await openGuest(desktop, link, {more: ['--window-position=0,500', '--window-size=400,300']});
  try {
    await until(async () => /in this call already/.test(await second.says().catch(() => '')), 'the second one waits', patience);
    assert.equal(await own.evaluate('call'), before);
  } finally {
    await second.close();
  }
  await call('call_set_turn', {url: 'turn:127.0.0.1:9', user: 'anna', pass: 'a secret'});
  await guest.page.evaluate('location.reload()').catch(() => {});
  await own.waitFor(`call > ${before} && connection?.connectionState === 'connected'`, patience);
  await isConnected();
  const relay = await own.evaluate('connection.getConfiguration().iceServers.at(-1)');
  assert.deepEqual([relay.urls, relay.username, relay.credential], [['turn:127.0.0.1:9'], 'anna', 'a secret']);
  await isHeard();
  await until(() => isGreen(1400), 'the guest is seen again', patience);
});

test('a guest who came without a microphone is heard once there is one, though the relay lacks its user', async () => {
  await call('call_set_turn', {url: 'turn:127.0.0.1:9', user: '', pass: ''});
  await guest.page.evaluate('own.getAudioTracks().forEach((track) => own.removeTrack(track)); connection.close(); connection = null; meeting.hello(); 0');
  await until(async () => /without sound/.test(await guest.says()), 'the guest is silent', patience);
  await guest.page.evaluate("navigator.mediaDevices.dispatchEvent(new Event('devicechange'))");
  await guest.page.waitFor('own.getAudioTracks().length === 1 && isConnected()', patience);
  await isHeard();
  await zuno.waitForLog('Guests connect without the relay', patience);
});

test('a call that lost a message begins anew, and its last picture stands until then', async () => {
  const loseAnswer = "meeting.send = (type, data) => type === 'answer' ? delete meeting.send : Meeting.prototype.send.call(meeting, type, data)";
  await guest.page.evaluate(`${loseAnswer}; connection.close(); connection = null; meeting.hello().then(() => 0)`);
  const isGoing = async (going) => { assert(await isGreen(1400)); return (await state() === 'connected') === going; };
  await until(() => isGoing(false), 'the call begins anew', patience);
  await until(() => isGoing(true), 'the guest is connected', patience);
});

test('the last picture stands when our own page crashes, and the guest is back', async () => {
  const isGone = until(async () => await state() !== 'connected', 'the page is gone', patience);
  (await ownPage()).send('Page.crash').catch(() => {});
  await zuno.waitForLog('of window call-testroomAAAA crashed', patience);
  for (let looks = 0; looks < 20; ++looks) assert(await isGreen(1400));
  await isGone;
  await isConnected();
  await isHeard();
});

const isTold = () => until(async () => /has ended/.test(await guest.says()), 'the guest is told', patience);
test('the guest reads that the call has ended, and is let in once the program is back', async () => {
  await call('quit_app').catch(() => {});  // the page may go before it answers
  await isTold();
  assert.equal(await zuno.exitCode(), 0);
  await zuno.stop();
  zuno = await startZuno(desktop, {data});
  await isConnected();
});

test('the guest comes into a show that is opened again, and leaves with the input', async () => {
  const show = path.join(data, 'evening.zushow');
  await call('save_show', {path: show});
  await call('new_show');
  await isTold();
  await call('open_show', {path: show});
  await isConnected();
  await call('select_preview', {ch: 0, id: cue.id, index: null});
  await call('remove_cue', {id: cue.id});
  await isTold();
});

test('the operator is told that the call server does not answer', async () => {
  await zuno.stop();
  zuno = await startZuno(desktop, {data, env: {ZUNO_CALL_SERVER: '127.0.0.1:9'}});
  await call('call_create', {room: 'testroomBBBB', key: 'testkeyBBBBBB', name: 'Mai', screen: 0});
  await zuno.waitForLog('call server https://127.0.0.1:9 does not answer', patience);
});
