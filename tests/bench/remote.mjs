// How fast remote controls act and hear, and what they cost, in a show of 200 inputs with 50 MB of title pictures.
//   node tests/bench/remote.mjs [requests]      (100000 for the memory; on a quiet machine)
import {execFileSync} from 'node:child_process';
import dgram from 'node:dgram';
import fs from 'node:fs';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';
import {freePort, startDesktop, startZuno, until} from '../e2e/zuno.mjs';

const requests = Number(process.argv[2]) || 100000;
const sleep = (milliseconds) => new Promise((done) => setTimeout(done, milliseconds));
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-remote-bench-'));
execFileSync('convert', ['-size', '1920x1080', 'gradient:navy-teal', path.join(folder, 'one.png')]);
for (let i = 1; i < 200; i++) fs.copyFileSync(path.join(folder, 'one.png'), path.join(folder, `copy${i}.png`));
fs.mkdirSync(path.join(folder, 'data'));

const desktop = await startDesktop();
const data = path.join(folder, 'data');
const start = () => startZuno(desktop, {data, env: {ZUNO_REMOTE_BIND: '127.0.0.1'}});
let zuno = await start();
const page = (script) => zuno.evaluate('main', `(async () => { ${script} })()`);
const report = (what, value) => console.log(what.padEnd(64), value);
const median = (values) => values.sort((a, b) => a - b)[values.length >> 1];
const worst = (values) => Math.max(...values);
const milliseconds = (values) => `median ${median(values).toFixed(1)} ms, worst ${worst(values).toFixed(1)} ms`;
try {
  await zuno.waitFor('main', 'S.ready && S.engine', 60000);
  await page(`await invoke('add_sources', { paths: [${JSON.stringify(folder)}] })`);
  await zuno.waitFor('main', 'S.show.cues.length === 200', 60000);
  // 1 MB of pictures in each of 50 inputs, as titles hold them.
  const stored = path.join(data, 'autosave.zushow');
  await until(() => fs.existsSync(stored) && JSON.parse(fs.readFileSync(stored)).cues.length === 200, 'the show is saved', 60000);
  await zuno.stop();
  const show = JSON.parse(fs.readFileSync(stored));
  const others = show.cues.filter(({displayName}) => !/^copy[34]$/.test(displayName)); // those two are cut to below
  for (const cue of others.slice(100, 150)) cue.title = {picture: 'x'.repeat(1 << 20)};
  fs.writeFileSync(stored, JSON.stringify(show));
  zuno = await start();
  await zuno.waitFor('main', 'S.ready && S.engine && S.show.cues.length === 200', 60000);
  report('the show holds', `${(await page('return JSON.stringify(S.show).length') / 1e6).toFixed(0)} MB`);

  const [http, tcp, osc, tsl] = [await freePort(), await freePort(), await freePort(), await freePort()];
  const set = (config) => page(`const { config } = await invoke('remote_get');
    return invoke('remote_set', { config: { ...config, password: null, ...${JSON.stringify(config)} } });`);
  const began = Date.now();
  await set({enabled: true, httpPort: http, tcpPort: tcp, oscPort: osc, tsl: `127.0.0.1:${tsl}`});
  await set({});
  report('two restarts of the servers', `${Date.now() - began} ms`);

  const client = async () => {
    const socket = net.connect(tcp, '127.0.0.1').setNoDelay(true);
    const lines = [], waiting = [];
    let rest = '';
    socket.on('data', (data) => {
      const parts = (rest + data).split('\r\n');
      rest = parts.pop();
      for (const line of parts) {
        lines.push(line);
        for (const wait of [...waiting]) if (line.startsWith(wait.text)) waiting.splice(waiting.indexOf(wait), 1)[0].done(performance.now());
      }
    });
    await new Promise((done) => socket.on('connect', done));
    const hear = (text) => new Promise((done) => waiting.push({text, done}));
    return {socket, lines, hear, ask: (line, answer) => { const heard = hear(answer); socket.write(line + '\r\n'); return heard; }};
  };
  const caller = await client();
  const times = async (count, line, answer) => {
    const taken = [];
    for (let i = 0; i < count; i++) {
      const start = performance.now();
      taken.push(await caller.ask(line, answer) - start);
    }
    return taken;
  };
  report('a call that asks nobody (SetFader)', milliseconds(await times(500, 'FUNCTION SetFader Value=0', 'FUNCTION OK')));
  report('a call that finds an input and loads Preview', milliseconds(await times(200, 'FUNCTION PreviewInput Input=7', 'FUNCTION OK')));
  report('a call that asks the engine (Pause)', milliseconds(await times(200, 'FUNCTION Pause', 'FUNCTION OK')));

  // 500 calls a second for 10 s.
  const first500 = performance.now();
  let answered = 0;
  const calls = [];
  for (let i = 0; i < 5000; i++) {
    const due = first500 + i * 2;
    if (due > performance.now() + 1) await sleep(due - performance.now());
    calls.push(caller.ask(`FUNCTION SetVolume Input=master&Value=${i % 101}`, 'FUNCTION OK').then(() => answered++));
  }
  const sent = performance.now();
  const backlog = 5000 - answered;
  await Promise.all(calls);
  report('500 calls a second for 10 s', `${backlog} open at the end, answered ${(performance.now() - sent).toFixed(0)} ms later`);

  // From the call to the picture in the Program page.
  const cuts = [];
  for (let i = 0; i < 20; i++) {
    const name = `copy${i % 2 ? 3 : 4}.png`;
    const shown = zuno.waitFor('program-0', `[...document.querySelectorAll('img')].some((image) =>
      image.src.includes('${name}') && image.complete && image.getBoundingClientRect().width)`, 10000);
    const start = performance.now();
    caller.socket.write(`FUNCTION CutDirect Input=copy${i % 2 ? 3 : 4}\r\n`);
    await shown;
    cuts.push(performance.now() - start);
    await sleep(400);
  }
  report('CutDirect of a picture until Program has it (25 ms steps)', milliseconds(cuts));

  // A tally change, from the answer of the call that made it.
  const listener = await client();
  await listener.ask('SUBSCRIBE TALLY', 'TALLY OK');
  const udp = async (port) => {
    const socket = dgram.createSocket('udp4').bind(port, '127.0.0.1');
    await new Promise((done) => socket.on('listening', done));
    return socket;
  };
  const display = await udp(tsl), desk = await udp(0);
  const text = (value) => value.padEnd((value.length + 4) & ~3, '\0');
  desk.send(Buffer.from(text('/tally')), osc, '127.0.0.1');
  await sleep(2500);
  const heard = {TCP: [], OSC: [], TSL: []};
  for (let i = 0; i < 20; i++) {
    const on = i % 2 === 0;
    const wait = (socket, test) => new Promise((done) => {
      const hear = (message) => {
        if (!test(message)) return;
        socket.off('message', hear);
        done(performance.now());
      };
      socket.on('message', hear);
    });
    const results = [
      listener.hear('TALLY OK'),
      wait(desk, (message) => message.toString('latin1').startsWith('/zuno/input/9/tally') && message.at(-1) === (on ? 1 : 0)),
      wait(display, (message) => message[0] === 0x89 && (message[1] & 1) === (on ? 1 : 0)),
    ];
    const changed = await caller.ask(`FUNCTION OverlayInput2${on ? 'In' : 'Off'} Input=9`, 'FUNCTION OK');
    (await Promise.all(results)).forEach((time, place) => Object.values(heard)[place].push(time - changed));
    await sleep(Math.random() * 300);
  }
  for (const [name, values] of Object.entries(heard)) report(`a tally change reaches ${name}`, milliseconds(values));

  // What an idle show costs with one client of each kind.
  const pid = zuno.child.pid;
  const cpu = () => {
    const fields = fs.readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1].split(' ');
    return (Number(fields[11]) + Number(fields[12])) / 100;
  };
  const load = async () => {
    const before = cpu();
    await sleep(10000);
    return (cpu() - before) * 10;
  };
  const phone = setInterval(() => fetch(`http://127.0.0.1:${http}/state.json`).then((answer) => answer.text()), 600);
  report('all services on, one client of each', `${(await load()).toFixed(1)} % of a core`);
  clearInterval(phone);
  listener.socket.destroy();
  await set({enabled: false, tsl: ''});
  report('all services off', `${(await load()).toFixed(1)} % of a core`);
  await set({enabled: true});

  // Connections that say nothing.
  const silent = Array.from({length: 1000}, () => net.connect(http, '127.0.0.1').on('error', () => {}));
  const first = performance.now();
  const later = await client();
  const tcpTime = await later.ask('VERSION', 'VERSION OK') - first;
  const start2 = performance.now();
  await page('return invoke("get_language")');
  report('1000 silent connections to the web port: TCP answers, the console', `${tcpTime.toFixed(1)} ms, ${(performance.now() - start2).toFixed(1)} ms`);
  for (const socket of silent) socket.destroy();
  await sleep(500);

  const memory = () => Number(/VmRSS:\s+(\d+)/.exec(fs.readFileSync(`/proc/${pid}/status`, 'utf8'))[1]) / 1024;
  const many = async (count) => {
    let left = count;
    await Promise.all(Array.from({length: 8}, async () => {
      while (left-- > 0) await fetch(`http://127.0.0.1:${http}/api/?Function=SetFader&Value=0`).then((answer) => answer.text());
    }));
  };
  await many(requests / 10);
  const before = memory(), begin = Date.now();
  await many(requests);
  report(`memory after ${requests} requests (${(requests / (Date.now() - begin) * 1000).toFixed(0)} a second)`,
         `${before.toFixed(0)} MB before, ${memory().toFixed(0)} MB after`);
} finally {
  await zuno.stop();
  await desktop.stop();
  fs.rmSync(folder, {recursive: true, force: true, maxRetries: 5});
}
process.exit(0);
