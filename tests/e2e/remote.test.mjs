// Phones, control programs, keys, triggers and scripts drive the running program.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import {createServer} from 'node:http';
import net from 'node:net';
import dgram from 'node:dgram';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {freePort, removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, folder, http, tcp, osc;
const page = (script) => zuno.evaluate('main', `(async () => { ${script} })()`);
const cue = (name) => `S.show.cues.find((cue) => cue.displayName === '${name}')`;
const onProgram = (name) => zuno.waitFor('main', `S.engine.program?.cue.displayName === '${name}'`, 20000);
const inPreview = (name) => zuno.waitFor('main', `S.engine.preview?.cue.displayName === '${name}'`, 20000);
const overlay = (slot, on) => zuno.waitFor('main', `Boolean(S.output.overlays?.[${slot - 1}]) === ${on}`, 20000);
const get = (address, options) => fetch(`http://127.0.0.1:${http}${address}`, options);
const run = async (name, input = '', value = '') => {
  const query = new URLSearchParams({Function: name, Input: input, Value: value});
  const answer = await get('/api/?' + query);
  return [answer.status, await answer.text()];
};
const setRemote = (config) => page(`const { config } = await invoke('remote_get');
  return invoke('remote_set', { config: { ...config, password: null, ...${JSON.stringify(config)} } });`);

// A client of the TCP API that remembers what came.
async function connect() {
  const socket = net.connect(tcp, '127.0.0.1');
  const client = {socket, text: '', closed: false};
  socket.on('data', (data) => client.text += data);
  socket.on('close', () => client.closed = true);
  socket.on('error', () => {});
  client.ask = (line) => socket.write(line + '\r\n');
  client.expect = (text) => until(() => {
    const at = client.text.indexOf(text);
    if (at < 0) return false;
    client.text = client.text.slice(at + text.length);
    return true;
  }, `TCP says ${JSON.stringify(text)}`, 20000);
  return client;
}

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-remote-'));
  for (const colour of ['navy', 'teal', 'olive'])
    execFileSync('convert', ['-size', '640x360', `xc:${colour}`, path.join(folder, `${colour}.png`)]);
  [http, tcp, osc] = [await freePort(), await freePort(), await freePort()];
  desktop = await startDesktop();
  zuno = await startZuno(desktop, {env: {ZUNO_REMOTE_BIND: '127.0.0.1'}});
  await zuno.waitFor('main', 'S.ready && S.engine', 30000);
  await page(`await invoke('add_sources', { paths: [${JSON.stringify(folder)}] })`);
  await zuno.waitFor('main', 'S.show.cues.length === 3', 20000);
  const answer = await setRemote({enabled: true, httpPort: http, tcpPort: tcp, oscPort: osc});
  assert.equal(answer.running, true);
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('functions over HTTP do what the console does', async () => {
  assert.deepEqual(await run('CutDirect', 'navy'), [200, 'Function completed successfully.']);
  await onProgram('navy');
  assert.deepEqual(await run('previewinput', '3'), [200, 'Function completed successfully.']);
  await inPreview('teal');
  await run('Cut');
  await onProgram('teal');
  await run('OverlayInput2In', 'olive');
  await overlay(2, true);
  await run('OverlayInputAllOff');
  await overlay(2, false);
  assert.deepEqual(await run('Nonsense'), [500, 'unknown function: Nonsense']);
  assert.equal((await (await get('/api')).text()).match(/<input /g).length, 3);
  const id = await page(`return ${cue('navy')}.id`);
  const picture = await get('/thumb?id=' + id);
  assert.equal(picture.headers.get('content-type'), 'image/png');
  assert.equal((await get('/thumb?id=x')).status, 404);
});

test('black and back, and a picture of Program in a file', async () => {
  await run('FadeToBlack');
  await zuno.waitFor('main', `S.output.curtain === 'Black'`, 20000);
  await run('FadeToBlack');
  await zuno.waitFor('main', `S.output.curtain === 'None'`, 20000);
  await page(`const { config } = await invoke('cast_get'); config.recorders[0].folder = ${JSON.stringify(folder)};
    await invoke('cast_set', { config, clearKeys: null });`);
  await until(async () => {  // the black may still be leaving
    assert.deepEqual(await run('Snapshot', '', 'a/b: 1.jpg.jpg'), [200, 'Function completed successfully.']);
    const points = execFileSync('convert', ['jpeg:' + path.join(folder, 'a_b_ 1.jpg'), '-scale', '3x3!', '-depth', '8', 'rgb:-']);
    return points.every((value, i) => Math.abs(value - [0, 128, 128][i % 3]) < 10);
  }, 'a picture of Program alone');

  // Only what Snapshot has written itself is replaced.
  fs.writeFileSync(path.join(folder, 'wedding.jpg'), 'of another day');
  for (let time = 0; time < 2; ++time) await run('Snapshot', '', 'wedding');
  assert.equal(fs.readFileSync(path.join(folder, 'wedding.jpg'), 'utf8'), 'of another day');
  assert.deepEqual(fs.readdirSync(folder).filter((name) => name.startsWith('wedding')).sort(), ['wedding (2).jpg', 'wedding.jpg']);
});

test('a web page in Preview cannot drive the show', async () => {
  // Each road would switch on an overlay of its own.
  const reach = (slot) => `http://127.0.0.1:${http}/api/?Function=OverlayInput${slot}In&Input=navy`;
  const pages = {
    '/': `<img src="${reach(1)}"><iframe src="${reach(2)}"></iframe><img src="/away?${reach(3)}">
      <iframe sandbox srcdoc="<img src='${reach(4)}'>"></iframe>
      <script>navigator.sendBeacon('${reach(5)}');
        const say = (title) => () => document.title = title;
        fetch('${reach(6)}', {mode: 'no-cors'}).then(say('reached'), say('refused'))</script>`,
    '/popup': `<script>open('${reach(7)}')</script>`,
  };
  const asked = new Set();
  const server = createServer((request, answer) => {
    asked.add(request.url);
    const [path, target] = request.url.split(/\?(.*)/s);
    if (target) answer.writeHead(302, {location: target});
    else answer.setHeader('content-type', 'text/html');
    answer.end(pages[path]);
  }).listen(0, '127.0.0.1');
  await until(() => server.address(), 'the other server');
  const site = `http://127.0.0.1:${server.address().port}`;
  const preview = async (url, name) => {
    await page(`await invoke('add_canva', { url: '${url}', name: '${name}', fallback: null })`);
    await zuno.waitFor('main', cue(name), 20000);
    await run('PreviewInput', name);
  };
  await preview(site + '/', 'hostile');
  await zuno.waitFor(site + '/', `document.readyState === 'complete' && document.title`, 20000);
  assert.equal(await zuno.evaluate(site + '/', 'document.title'), 'refused');
  for (const [name, address] of [['popup', '/popup'], ['redirected', '/away?' + reach(8)]]) {
    await preview(site + address, name);
    await until(() => asked.has(address), `the page ${name}`, 20000);
    await new Promise((go) => setTimeout(go, 1500));  // for what must not come
  }
  assert.deepEqual(await page('return S.output.overlays.map(Boolean)'), Array(8).fill(false));

  // What the operator has entered himself opens.
  await preview(`http://127.0.0.1:${http}/tally?input=3`, 'tally');
  await zuno.waitFor(`http://127.0.0.1:${http}/tally?input=3`, 'state', 20000);
  for (const name of ['hostile', 'popup', 'redirected', 'tally']) await page(`await invoke('remove_cue', { id: ${cue(name)}.id })`);
  server.close();
});

test('a phone has the remote page, and its tally follows', async () => {
  const state = await (await get('/state.json')).json();
  assert.deepEqual(state.inputs.map((input) => input.name), ['navy', 'olive', 'teal']);
  assert.equal(state.program.n, 3);
  assert.match(await (await get('/tally?input=3')).text(), /Zuno Remote/);
});

test('the TCP API answers and tells changes by itself', async () => {
  const client = await connect();
  client.ask('VERSION');
  await client.expect('VERSION OK 27.0.0.1\r\n');
  client.ask('SUBSCRIBE TALLY');
  await client.expect('SUBSCRIBE OK TALLY\r\n');
  await client.expect('TALLY OK ');
  client.ask('SUBSCRIBE ACTS');
  await client.expect('ACTS OK InputAudio 3 1\r\n');
  client.ask('FUNCTION CutDirect Input=2');
  await client.expect('FUNCTION OK CutDirect\r\n');
  await client.expect('ACTS OK Input 3 0\r\n');
  await client.expect('ACTS OK Input 2 1\r\n');
  client.ask('XMLTEXT tazu/active');
  await client.expect('XMLTEXT OK 2\r\n');

  // A web page can post our commands as the body of a request.
  const page = await connect();
  page.socket.write('POST / HTTP/1.1\r\n\r\nFUNCTION CutDirect Input=1\r\n');
  await until(() => page.closed, 'the connection is closed', 20000);
  await onProgram('olive');
  client.socket.destroy();
});

test('whoever sends nonsense is let go, and the others are served', async () => {
  const ends = async (port, text) => {
    const socket = net.connect(port, '127.0.0.1');
    let heard = '', closed = false;
    socket.on('data', (data) => heard += data).on('error', () => {}).on('close', () => closed = true);
    socket.write(text);
    await until(() => closed, 'the connection is closed', 20000);
    return heard;
  };
  assert.equal(await ends(http, 'GET /' + 'x'.repeat(1 << 20)), '');
  assert.equal(await ends(http, 'GET / HTTP/1.1\r\n' + 'X: y\r\n'.repeat(200)), '');
  assert.equal(await ends(tcp, 'x'.repeat(1 << 20)), '');
  assert.equal(await ends(tcp, Buffer.from([0xff, 0xfe, 10])), '');
  assert.match(await ends(http, 'POST /api HTTP/1.1\r\n\r\n' + 'x'.repeat(1 << 20)), /^HTTP\/1.1 200 OK\r\n/);
  const silent = Array.from({length: 300}, () => net.connect(http, '127.0.0.1').on('error', () => {}));
  const client = await connect();
  client.ask('VERSION');
  await client.expect('VERSION OK');
  for (const socket of [...silent, client.socket]) socket.destroy();
  await until(() => get('/api').then((answer) => answer.ok, () => false), 'the web port is free again', 20000);
});

test('OSC runs functions and gets feedback', async () => {
  const socket = dgram.createSocket('udp4');
  const heard = [];
  socket.on('message', (message) => heard.push(message.toString('latin1')));
  const text = (value) => value.padEnd((value.length + 4) & ~3, '\0');
  socket.send(Buffer.from(text('/zuno/CutDirect') + text(',s') + text('navy'), 'latin1'), osc, '127.0.0.1');
  await onProgram('navy');
  await until(() => heard.includes(text('/zuno/tally/program') + text(',i') + '\0\0\0\x01'), 'OSC feedback', 20000);
  socket.close();
});

test('keys and triggers run functions', async () => {
  await page(`const shortcut = { key: 'Ctrl+KeyJ', function: 'CutDirect', input: 'teal', value: '' };
    await invoke('shortcuts_set', { shortcuts: [shortcut] });
    const change = (cue, triggers) => invoke('update_cue', { cue: { ...cue, triggers } });
    const trigger = (event, name, delayMs = 0) => ({ event, function: name, input: 'olive', value: '', delayMs });
    await change(${cue('teal')}, [trigger('in', 'OverlayInput1In', 300), trigger('out', 'OverlayInput1Off')]);`);
  await zuno.waitFor('main', 'S.show.shortcuts?.length === 1', 20000);
  await page(`const press = { code: 'KeyJ', key: 'j', ctrlKey: true, bubbles: true };
    document.dispatchEvent(new KeyboardEvent('keydown', press));`);
  await onProgram('teal');
  await overlay(1, true);
  await run('CutDirect', 'navy');
  await overlay(1, false);
});

test('a script reaches the show and nothing else', async () => {
  const asked = [];
  const server = createServer((request, answer) => {
    asked.push(request.url);
    answer.writeHead(200, {'content-type': 'text/javascript', 'access-control-allow-origin': '*'}).end('export default 1;');
  }).listen(0, '127.0.0.1');
  await until(() => server.address(), 'the other server');
  const code = `
    await import('http://127.0.0.1:${server.address().port}/x.js').catch(() => {});
    const reach = ['fetch', 'XMLHttpRequest', 'WebSocket', 'indexedDB', 'importScripts', 'Worker'];
    const found = reach.filter((name) => name in self);
    await API.Function('CutDirect', 'olive');
    while ((await API.State()).program?.name !== 'olive') await Sleep(20);
    let refused = '';
    try { await API.Function('Nonsense'); } catch (error) { refused = error.message; }
    API.Log('seen', found, refused);
    self.left = setInterval(() => API.Log('left'), 1);`;
  await page(`await invoke('scripts_set', { scripts: [{ name: 'Demo', code: ${JSON.stringify(code)} },
    { name: 'Next', code: "await Sleep(100); API.Log('finds', typeof left);" }, { name: 'Endless', code: 'while (true);' }] });`);
  await zuno.waitFor('main', 'S.show.scripts?.length === 3', 20000);
  const logged = async (line) => (await page(`return (await invoke('get_state')).logs.map((entry) => entry.msg)`))
    .some((text) => text.includes(line));
  // The console runs the scripts, and a busy one may answer too late.
  const ask = (...call) => until(async () => (await run(...call))[0] === 200, call.join(' '));
  await ask('ScriptStart', '', 'Demo');
  await until(() => logged('Script [Demo] finished'), 'the script ends', 20000);
  assert.ok(await logged('Script [Demo] seen [] unknown function: Nonsense'));
  assert.deepEqual(asked, []);
  server.close();
  await ask('ScriptStart', 'Next');
  await until(() => logged('Script [Next] finished'), 'the next script ends', 20000);
  assert.ok(await logged('Script [Next] finds undefined'), 'it begins anew');
  assert.ok(!await logged('Script [Next] left'), 'the ended one is silent');
  await ask('ScriptStart', 'Endless');
  await until(() => logged('Script [Endless] started'), 'the endless script starts', 20000);
  await ask('ScriptStop', 'Endless');
  await until(() => logged('Script [Endless] stopped'), 'the endless script is stopped', 20000);
});

test('a password is asked for, and a port in use stops nothing else', async () => {
  const answer = await setRemote({password: 'sésame'});
  assert.equal(answer.passwordSet, true);
  assert.equal(answer.config.password, '');
  assert.equal((await get('/api')).status, 401);
  const credentials = 'Basic ' + Buffer.from('anyone:sésame').toString('base64');
  // A program on the same computer keeps asking with an old one.
  const old = {headers: {authorization: 'Basic ' + Buffer.from('anyone:old').toString('base64')}};
  for (let i = 0; i < 10; i++) assert.equal((await get('/api', old)).status, 401);
  const stop = new AbortController();
  let answered = 0;
  for (let i = 0; i < 20; i++) get('/api', {...old, signal: stop.signal}).then(() => answered++, () => {});
  await until(() => answered > 0, 'the first of them is answered');
  assert.equal((await get('/api', {headers: {authorization: credentials}})).status, 200);
  assert.ok(answered < 20, 'the right one waits for none of them');
  stop.abort();
  assert.equal((await setRemote({})).passwordSet, true);
  assert.equal((await setRemote({password: ''})).passwordSet, false);
  assert.equal((await get('/api')).status, 200);

  const other = net.createServer().listen(0, '127.0.0.1');
  await until(() => other.address(), 'a port is taken');
  const {port} = other.address();
  const refused = await setRemote({tcpPort: port});
  assert.match(refused.error, new RegExp(`^TCP ${port}: `));
  assert.equal((await get('/api')).status, 200);
  other.close();
});
