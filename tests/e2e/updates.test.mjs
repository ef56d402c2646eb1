// A new version comes from a service that the test plays. It is this program with another number in it.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import crypto from 'node:crypto';
import fs from 'node:fs';
import http from 'node:http';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno, until, Zuno} from './zuno.mjs';

const built = new URL('../../build/release/', import.meta.url).pathname;
const present = /project\(zuno VERSION ([\d.]+)/.exec(fs.readFileSync(new URL('../../CMakeLists.txt', import.meta.url), 'utf8'))[1];
const helpers = fs.readdirSync(built).filter((name) => name.startsWith('zuno-') && name.endsWith(`-${present}`));
// As long as the present one, and newer.
const offered = present.replace(/^\d/, (digit) => Number(digit) + 1);
const updateKey = crypto.generateKeyPairSync('ed25519'), releaseKey = crypto.generateKeyPairSync('ed25519');
const hex = ({publicKey}) => publicKey.export({type: 'spki', format: 'der'}).subarray(-32).toString('hex');
const packed = (bytes) => Buffer.from(bytes).toString('base64url');
const sign = (label, text, {privateKey}) => packed(crypto.sign(null, Buffer.from(`${label}\0${text}`), privateKey));
const sha256 = (bytes) => crypto.createHash('sha256').update(bytes).digest('hex');

let desktop, folder, server, port, zuno, packages = {}, offer = {};
const call = (name, args = {}) => zuno.evaluate('main', `invoke('${name}', ${JSON.stringify(args)})`);
const refusal = (name) => call(name).then(() => '', (error) => error.message);

function manifest(change = {}) {
  const bytes = packages[change.package ?? 'good'];
  const record = {v: 1, product: 'zuno', version: offered, channel: 'stable', url: `http://127.0.0.1:${port}/${change.package ?? 'good'}.zip`,
                  sha256: sha256(bytes), size: bytes.length, notesEn: 'Better "pictures"\nand sound', notesVi: 'Hình đẹp hơn', ...change.record};
  const releaseSig = sign('zuno-release-v1', JSON.stringify(record), releaseKey);
  const text = packed(JSON.stringify({...record, mandatory: false, forVersion: '', publishedAt: 1, issuedAt: 2, releaseSig, ...change.rest}));
  return `${text}.${sign('zuno-update-v1', text, updateKey)}`;
}

// Another version: every place that holds the number, in the program and in the names of its helpers.
function makePackage(name, change = (program) => program) {
  const source = path.join(folder, name);
  fs.mkdirSync(source);
  const renumbered = fs.readFileSync(path.join(built, 'zuno')).toString('latin1').replaceAll(present, offered);
  const program = change(renumbered);
  fs.writeFileSync(path.join(source, 'zuno'), typeof program === 'string' ? Buffer.from(program, 'latin1') : program);
  for (const helper of helpers) fs.copyFileSync(path.join(built, helper), path.join(source, helper.replace(present, offered)));
  execFileSync('python3', ['-c', 'import shutil,sys; shutil.make_archive(sys.argv[1], "zip", sys.argv[1])', source]);
  packages[name] = fs.readFileSync(source + '.zip');
  fs.rmSync(source, {recursive: true});
}

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-updates-'));
  makePackage('good');
  makePackage('incomplete', (program) => program.replaceAll('libdw.so.1', 'libdx.so.1'));
  makePackage('quitter', () => fs.readFileSync('/bin/true'));
  server = http.createServer((request, response) => {
    if (request.url.startsWith('/update/manifest?')) return response.end(JSON.stringify({manifest: offer.manifest}));
    if (request.url === '/away.zip') return response.writeHead(302, {location: 'http://192.0.2.1/good.zip'}).end();
    const bytes = Buffer.from(packages[request.url.slice(1, -4)]);
    if (offer.damage) bytes[bytes.length >> 1] ^= 1;
    response.end(bytes);
  });
  await new Promise((done) => server.listen(0, '127.0.0.1', done));
  port = server.address().port;

  const home = path.join(folder, 'program');  // it replaces itself
  fs.mkdirSync(home);
  for (const name of ['zuno', ...helpers]) fs.copyFileSync(path.join(built, name), path.join(home, name));
  execFileSync('convert', ['-size', '640x360', 'xc:orange', path.join(folder, 'still.png')]);
  desktop = await startDesktop();
  zuno = await start();
  await call('add_sources', {paths: [path.join(folder, 'still.png')]});
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  server?.close();
  await removeFolder(folder);
});

const start = () => startZuno(desktop, {program: path.join(folder, 'program/zuno'), data: path.join(folder, 'data'), env: {
  ZUNO_UPDATE_ADDRESS: `http://127.0.0.1:${port}//`, ZUNO_UPDATE_KEY: hex(updateKey), ZUNO_RELEASE_KEY: hex(releaseKey)}});
const programs = () => fs.readdirSync(path.join(folder, 'program')).sort();
const digest = () => sha256(fs.readFileSync(path.join(folder, 'program/zuno')));
const settled = () => until(async () => {
  const update = await call('update_get');
  return ['ready', 'error'].includes(update.phase) && update;
}, 'the download ends', 60000);

test('answers that are not genuine offer nothing', async () => {
  const good = manifest(), middle = good.indexOf('.') >> 1;
  const cases = {
    'a changed letter': good.slice(0, middle) + (good[middle] === 'A' ? 'B' : 'A') + good.slice(middle + 1),
    'an unsigned release': manifest({rest: {releaseSig: ''}}),
    'padding': good + '==',
    'a path as version': manifest({record: {version: `${offered}-/../x`}}),
  };
  for (const [what, text] of Object.entries(cases)) {
    offer = {manifest: text};
    assert.match(await refusal('update_check'), /not (genuine|signed)/, what);
  }
  offer = {manifest: manifest({record: {version: present}})};
  assert.equal((await call('update_check')).version, null);
});

test('packages that are not what was announced, or do not run here, change nothing', async () => {
  const was = digest(), had = programs();
  const cases = [
    [{damage: true}, {}, /not the one that was announced/],
    [{}, {record: {size: packages.good.length + 1}}, /not the one that was announced/],
    [{}, {record: {url: `http://127.0.0.1:${port}/away.zip`}}, /request for the update failed/],
    [{}, {package: 'incomplete'}, /does not run on this computer.*libdx/],
    [{}, {package: 'quitter'}, /ended at once/],
  ];
  for (const [wrong, change, why] of cases) {
    offer = {...wrong, manifest: manifest(change)};
    assert.equal((await call('update_check')).version, offered);
    await call('update_want');
    const {phase, error} = await settled();
    assert.match(phase === 'ready' ? await refusal('update_install') : error, why);
    await zuno.waitFor('main', `${why}.test(document.querySelector('#banners').textContent)`);
    assert.equal(digest(), was);
  }
  assert.deepEqual(programs().filter((name) => !name.includes(offered)), had);
});

test('a new version that crashes while it starts gives its place back', async () => {
  const was = digest(), old = zuno;
  offer = {manifest: manifest()};
  await call('update_check');
  await call('update_want');
  await zuno.waitFor('main', "$('dlgUpdate').open", 60000);
  await zuno.evaluate('main', "$('updNow').click()");
  await old.exitCode(60000);
  const fresh = await until(() => fs.readdirSync('/proc').find((id) => {
    try {
      const isOurs = fs.readlinkSync(`/proc/${id}/exe`).startsWith(folder) && fs.readFileSync(`/proc/${id}/cmdline`).includes('--updated-from');
      return isOurs && fs.readdirSync(`/proc/${id}/task`).length > 1;  // its guard has one thread
    } catch {
      return false;
    }
  }), 'the new version starts');
  process.kill(fresh, 'SIGSEGV');
  zuno = new Zuno(old.port, null, old.data);
  await zuno.waitFor('main', "/crashed while it started/.test(document.querySelector('#banners').textContent)", 60000);
  assert.equal(digest(), was);
  await call('quit_app').catch(() => {});
  await until(() => !fs.existsSync(path.join(folder, 'data/running.flag')), 'it ends');
  zuno = await start();
});

test('the new version waits for the end of the show, and then goes on with it', async () => {
  const {show} = await call('get_state'), [still] = show.show.cues;
  await call('select_preview', {ch: 0, id: still.id});
  await zuno.waitFor('main', 'S.chans[0].preview?.info.state === "Ready"');
  offer = {manifest: manifest()};
  await call('update_check');
  await call('update_want');
  await zuno.waitFor('main', "$('dlgUpdate').open", 60000);
  await call('command', {ch: 0, cmd: 'Take'});
  await zuno.waitFor('main', "S.chans[0].program && !$('dlgUpdate').open", 20000);
  assert.match(await refusal('update_install'), /End this before updating/);
  await call('end_program', {ch: 0});
  await zuno.waitFor('main', "$('dlgUpdate').open", 20000);

  const old = zuno;
  await zuno.evaluate('main', "$('updNow').click()");
  assert.equal(await old.exitCode(60000), 0);
  zuno = new Zuno(old.port, null, old.data);
  await zuno.waitFor('main', "window.S?.ready && S.update", 60000);
  assert.ok(zuno.log().some((line) => line.endsWith(`Updated from ${present} to ${offered}`)));
  await zuno.waitFor('main', "S.show.cues.every((cue) => cue.health === 'Ok')");
  assert.deepEqual((await call('get_state')).show.show.cues, show.show.cues);
  await until(() => programs().join() === ['zuno', ...helpers.map((name) => name.replace(present, offered))].sort().join(),
              'the old version is gone');
  await call('quit_app').catch(() => {});
  await until(() => !fs.existsSync(path.join(folder, 'data/running.flag')), 'it ends');
});
