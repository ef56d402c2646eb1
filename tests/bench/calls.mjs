// What guest calls cost, and how old picture and sound are at the other end, by hand:  node tests/bench/calls.mjs [MINUTES]
// With MINUTES, four guests then stay for so long, and the memory is told once a minute.
// Pictures carry their time in their first rows, sounds are clicks at known moments. Judge the figures by the reference: a
// fixed sum that takes about 0.03 s on an idle machine.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {openGuest} from '../e2e/guest.mjs';
import {startDesktop, startZuno, until} from '../e2e/zuno.mjs';

const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));

// A row of the picture: a white mark, then 24 digits of the time in milliseconds, each 1/32 of its width.
const drawTime = `const drawTime = (g, w, h) => {
  g.fillStyle = '#000'; g.fillRect(0, 0, w, h / 10); g.fillStyle = '#fff'; g.fillRect(0, 0, w / 16, h / 10);
  const now = Date.now();
  for (let i = 0; i < 24; i++) if (now >> i & 1) g.fillRect((i + 4) * w / 32, 0, w / 32 + 1, h / 10);
};`;
const readTime = (bright) => {
  if (!bright(1) || bright(3)) return null;
  let time = 0;
  for (let i = 0; i < 24; i++) if (bright(i + 4)) time |= 1 << i;
  const age = (Date.now() & 0xffffff) - time;
  return age > -100 && age < 20000 ? age : null;
};
const clockPage = `<body style="margin:0;background:#246"><canvas width=1280 height=720 style="width:100vw;height:100vh"></canvas><script>
${drawTime} const g = document.querySelector('canvas').getContext('2d');
(function draw() { drawTime(g, 1280, 720); requestAnimationFrame(draw); })();</script>`;
// In place of the guest's camera and microphone.
const madeUp = `${drawTime} const canvas = new OffscreenCanvas(1280, 720), g = canvas.getContext('2d'); window.clicks = []; window.heardAt = [];
navigator.mediaDevices.getUserMedia = async () => {
  const picture = new MediaStreamTrackGenerator({kind: 'video'}), writer = picture.writable.getWriter();
  let k = 0;
  setInterval(() => {
    g.fillStyle = ['#264', '#375'][k++ % 2]; g.fillRect(0, 72, 1280, 648); g.fillStyle = '#cb8'; g.fillRect(k * 8 % 1100, 200, 180, 300);
    drawTime(g, 1280, 720);
    writer.write(new VideoFrame(canvas, {timestamp: performance.now() * 1000}));
  }, 33);
  const sound = new AudioContext({sampleRate: 48000}), out = sound.createMediaStreamDestination(), gain = sound.createGain(), tone = sound.createOscillator();
  tone.frequency.value = 1000; gain.gain.value = 0; tone.connect(gain).connect(out); tone.start();
  if (window.silent !== true) setInterval(() => {
    const at = sound.currentTime + 0.02; gain.gain.setValueAtTime(0.8, at); gain.gain.setValueAtTime(0, at + 0.05); clicks.push(Date.now() + 20);
  }, 1000);
  return new MediaStream([picture, out.stream.getAudioTracks()[0]]);
};`;
const watchRet = `window.ages = []; (() => {
  const c = document.createElement('canvas'), g = c.getContext('2d', {willReadFrequently: true}); c.width = 320; c.height = 1;
  const readTime = ${readTime};
  const step = () => { g.drawImage(ret, 0, ret.videoHeight / 20, ret.videoWidth, 1, 0, 0, 320, 1); const d = g.getImageData(0, 0, 320, 1).data;
    const age = readTime((i) => d[4 * (i * 10 + 5)] > 128); if (age !== null) ages.push(age); ret.requestVideoFrameCallback(step); };
  ret.requestVideoFrameCallback(step);
  const track = ret.srcObject.getAudioTracks()[0], reader = new MediaStreamTrackProcessor({track}).readable.getReader(); let quiet = 0;
  (async () => { for (;;) { const {done, value} = await reader.read(); if (done) return; const s = new Float32Array(value.numberOfFrames);
    value.copyTo(s, {planeIndex: 0, format: 'f32-planar'}); value.close(); const loud = s.some((x) => Math.abs(x) > 0.1);
    if (loud && quiet > 20) heardAt.push(Date.now()); quiet = loud ? 0 : quiet + 1; } })();
})()`;
const shown = (values) => {
  const sorted = [...values].sort((a, b) => a - b);
  return sorted.length ? `${sorted[sorted.length >> 1]} ms (95 %: ${sorted[Math.floor(sorted.length * 0.95)]}, ${sorted.length} seen)` : 'none seen';
};

// Processor time, in seconds, and memory, in MB, of the program and all that it started.
function usage(root) {
  const all = new Map();
  for (const id of fs.readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      const fields = fs.readFileSync(`/proc/${id}/stat`, 'latin1').split(') ').at(-1).split(' ');
      all.set(+id, {parent: +fields[1], seconds: (+fields[11] + +fields[12]) / 100});
    } catch { /* it has ended */ }
  }
  const ours = (id) => id === root || (id > 1 && all.has(id) && ours(all.get(id).parent));
  let seconds = 0, megabytes = 0;
  for (const [id, one] of all) {
    if (!ours(id)) continue;
    seconds += one.seconds;
    try { megabytes += +/Pss:\s+(\d+)/.exec(fs.readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))[1] / 1024; } catch { /* it has ended */ }
  }
  return {seconds, megabytes};
}

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-calls-'));
const monitors = [['DESK', 0, 1280, 900], ['LEFT', 1280, 1280, 720], ['RIGHT', 2560, 1280, 720]].map(([name, x, w, h]) => ({name, x, y: 0, w, h}));
const desktop = await startDesktop({size: '3840x900', monitors, sound: true});
const zuno = await startZuno(desktop, {data: path.join(folder, 'data'), program: process.env.ZUNO});
const call = (name, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(name)}, ${JSON.stringify(args)})`);
const guests = [];
const cost = async (what, milliseconds = 10000) => {
  const before = usage(zuno.child.pid), begun = Date.now();
  await sleep(milliseconds);
  const after = usage(zuno.child.pid);
  console.log(`${what}: ${((after.seconds - before.seconds) * 1000 / (Date.now() - begun)).toFixed(2)} cores, ${Math.round(after.megabytes)} MB`);
};
async function invite(letter, screen) {
  const link = await call('call_create', {room: `benchroomAAA${letter}`, key: `benchkeyAAAA${letter}`, name: `Guest ${letter}`, screen});
  return {link, cue: (await call('get_state')).show.show.cues.at(-1)};
}
async function come({link, cue}) {
  const guest = await openGuest(desktop, link, {query: 'mute=1', more: ['--window-position=0,800', '--window-size=400,300']});
  guests.push(guest);
  await guest.page.send('Page.enable');
  // Only the first one clicks: the others hear each other, too.
  await guest.page.send('Page.addScriptToEvaluateOnNewDocument', {source: `window.silent = ${guests.length > 1};${madeUp}`});
  const begun = Date.now();
  await guest.page.send('Page.navigate', {url: `${link}?mute=1&autojoin=1`});
  await until(async () => (await call('call_status', {source: cue.source})).state === 'connected', 'the guest is there');
  return {guest, begun};
}
async function take(ch, cue) {
  await call('select_preview', {ch, id: cue.id, index: null});
  await sleep(1000);
  await call('command', {ch, cmd: 'Take', transition: null});
}
const ageOnScreen = async () => {
  const row = await desktop.pixels(1280, 36, 1280);
  return readTime((i) => row[i * 40 + 20][1] > 128);
};

try {
  const begun = performance.now();
  for (let i = 0, total = 0; i < 1e8; i++) total = (total + i) | 0;
  console.log(`reference ${((performance.now() - begun) / 1000).toFixed(3)} s, load ${os.loadavg()[0].toFixed(1)}`);
  await zuno.evaluate('main', 'addOutput(), 0');
  await until(async () => (await call('get_state')).outputs.length === 2, 'two screens');
  const {outputs} = await call('get_state');
  for (const [ch, name] of ['LEFT', 'RIGHT'].entries()) await call('set_output', {ch, settings: {...outputs[ch].settings, monitor: name}});
  await sleep(8000);
  await cost('nobody invited');
  const anna = await invite('A', 1);
  await sleep(4000);
  await cost('an invited guest who has not come');

  fs.writeFileSync(path.join(folder, 'clock.html'), clockPage);
  await call('add_canva', {url: path.join(folder, 'clock.html'), name: 'Clock', fallback: null});
  await take(1, (await call('get_state')).show.show.cues.at(-1));
  await take(0, anna.cue);
  const {guest, begun: opened} = await come(anna);
  await until(async () => (await ageOnScreen()) !== null, 'the guest is seen');
  console.log(`from the link to the picture on Program: ${Date.now() - opened} ms`);
  await sleep(5000);
  await guest.page.evaluate(watchRet);
  await cost('one guest on Program, who sees another screen');
  const ages = [];
  for (const end = Date.now() + 10000; Date.now() < end; await sleep(15)) ages.push(await ageOnScreen());
  console.log(`the guest's picture on Program: ${shown(ages.filter((age) => age !== null))} old`);
  console.log(`Program at the guest: ${shown(await guest.page.evaluate('ages'))} old`);

  for (const letter of 'BCD') await come(await invite(letter, 1));
  for (const {id, fx} of (await call('mixer_get')).inputs) await call('audio_input_fx', {id, fx, follow: null, save: true});
  await sleep(3000);
  await cost('three more who wait');
  await guests[1].page.evaluate('clicks.length = 0');
  await guests[1].page.evaluate(watchRet);
  await sleep(500);
  await cost('the same, heard by each other', 8000);
  const clicks = await guest.page.evaluate('clicks'), heard = await guests[1].page.evaluate('heardAt');
  const delays = heard.map((time) => time - Math.max(...clicks.filter((one) => one <= time))).filter((delay) => delay < 900);
  console.log(`sound from one guest to another, through the mixer: ${shown(delays)}`);
  for (let minute = 1; minute <= +(process.argv[2] ?? 0); ++minute) {
    await sleep(60000);
    console.log(`after ${minute} min: ${Math.round(usage(zuno.child.pid).megabytes)} MB`);
  }
} finally {
  for (const guest of guests) await guest.close();
  await zuno.stop();
  await desktop.stop();
  fs.rmSync(folder, {recursive: true, force: true, maxRetries: 5});
}
process.exit();
