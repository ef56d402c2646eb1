// What a crash may cost: nothing. The program is killed, its files are damaged, and the show is there again.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, afterEach, before, test} from 'node:test';
import {fileURLToPath} from 'node:url';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const samples = path.join(path.dirname(fileURLToPath(import.meta.url)), '../model/data');
let desktop, data;
const running = [];
async function start() {
  const zuno = await startZuno(desktop, {data});
  running.push(zuno);
  return zuno;
}
afterEach(async () => { while (running.length) await running.pop().stop(); });
before(async () => {
  desktop = await startDesktop();
  data = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-saving-'));
});
after(async () => {
  await desktop?.stop();
  await removeFolder(data);
});

const file = (name) => path.join(data, name);
const read = (name) => JSON.parse(fs.readFileSync(file(name), 'utf8'));
const state = (zuno) => zuno.evaluate('main', "invoke('get_state')");

test('an edit is on the disk at once, and there again after a kill', async () => {
  const picture = file('Mở màn.png');
  fs.writeFileSync(picture, Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==', 'base64'));
  let zuno = await start();
  await zuno.evaluate('main', `invoke('add_sources', {paths: [${JSON.stringify(picture)}]})`);
  await until(() => fs.existsSync(file('autosave.zushow')) && read('autosave.zushow').cues.length === 1, 'the new cue is saved');
  const {id} = read('autosave.zushow').cues[0];
  await zuno.evaluate('main', `invoke('select_preview', {ch: 0, id: '${id}'})`);
  await zuno.evaluate('main', "invoke('command', {ch: 0, cmd: 'Take'})");
  await until(() => fs.existsSync(file('program.json')) && read('program.json')[0].cueId === id, 'Program is noted');
  await zuno.stop();

  zuno = await start();
  const {show, settings, recovery} = await state(zuno);
  assert.equal(show.show.cues[0].source, picture);
  assert.equal(show.show.cues[0].displayName, 'Mở màn');
  assert.equal(show.path, null);
  assert.equal(settings.remote.passwordSet, false);
  assert.deepEqual(recovery, {items: [{ch: 0, cueId: id, cueName: 'Mở màn', index: 1}]});
  await zuno.evaluate('main', "invoke('recover', {accept: true})");
  await zuno.evaluate('main', "invoke('command', {ch: 0, cmd: 'Take'})");
  await until(() => read('program.json')[0].cueId === id, 'the picture goes from Preview to Program again');
  assert.equal((await state(zuno)).recovery, null);
});

test('a damaged show comes back from its backup, damaged settings from the defaults; both are kept', async () => {
  fs.copyFileSync(path.join(samples, 'full.zushow'), file('autosave.zushow.bak'));
  fs.writeFileSync(file('autosave.zushow'), '{"version":2,"na');
  fs.writeFileSync(file('settings.json'), '{"audioMaster":300,"callTurnUser":"me"}');
  const zuno = await start();
  const {show, settings} = await state(zuno);
  assert.equal(show.show.name, read('autosave.zushow.bak').name);
  assert.equal(settings.audioMaster, 100);
  assert.ok(zuno.log().some((line) => line.includes('restored the previous autosave')));
  assert.ok(zuno.log().some((line) => line.includes('integer `300`, expected u8 at line 1 column 18')));

  await zuno.evaluate('main', "invoke('set_language', {lang: 'vi'})");
  await until(() => fs.existsSync(file('settings.json.damaged')) && read('settings.json').language === 'vi', 'the settings are saved');
  assert.ok(fs.readFileSync(file('settings.json.damaged'), 'utf8').includes('callTurnUser'));
  await until(() => fs.existsSync(file('autosave.zushow.damaged')), 'the input check saves the show');
});
