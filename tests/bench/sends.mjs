// What sending a screen at 1080p30 by NDI costs while a film plays on it, how many pictures a receiver gets, and what is
// left of the NDI button being switched on and off. With the stand-in library.
//   node tests/bench/sends.mjs [seconds for each measurement] [times on and off]
import {execFileSync, spawn} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {startDesktop, startZuno, until} from '../e2e/zuno.mjs';

const seconds = +process.argv[2] || 20, times = +(process.argv[3] ?? 100);
const standin = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../../build/release/standin');
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-sends-'));
const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
const env = {ZUNO_NDI_DLL: `${standin}/libndi.so.6`, ZUNO_STANDIN_DIR: folder};

execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=30', '-t', '20', '-c:v', 'libx264', '-preset',
                        'ultrafast', '-pix_fmt', 'yuv420p', `${folder}/film.mp4`]);
const desktop = await startDesktop({size: '3840x1080', monitors: [{name: 'DESK', x: 0, y: 0, w: 1920, h: 1080},
                                                                  {name: 'BEAM', x: 1920, y: 0, w: 1920, h: 1080}]});
const zuno = await startZuno(desktop, {env, data: `${folder}/data`});
const call = (command, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(command)}, ${JSON.stringify(args)})`);
const pid = zuno.child.pid;

function usage() {
  const fields = fs.readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1].split(' ');
  const lines = execFileSync('ps', ['-eo', 'pid=,ppid=,rss='], {encoding: 'utf8'}).trim().split('\n');
  const own = fs.readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').match(/Pss:\s+(\d+)/)[1] / 1024;
  const pages = lines.map((line) => line.trim().split(/\s+/).map(Number)).filter(([, parent]) => parent === pid).length;
  return {cpu: (+fields[11] + +fields[12]) / 100, megabytes: own, threads: +fields[17], pages,
          files: fs.readdirSync(`/proc/${pid}/fd`).length};
}
async function measure(what, before = 0) {
  await sleep(5000);
  const begin = usage();
  await sleep(seconds * 1000);
  const end = usage(), cores = (end.cpu - begin.cpu) / seconds;
  const more = before ? ` (${(cores - before).toFixed(2)} more)` : '';
  console.log(`${what}: ${cores.toFixed(2)} of a core${more}, ${end.megabytes.toFixed(0)} MB`);
  return cores;
}

try {
  const {outputs} = await call('get_state');
  await call('set_output', {ch: 0, settings: {...outputs[0].settings, monitor: 'BEAM'}});
  await call('add_sources', {paths: [`${folder}/film.mp4`]});
  const film = await until(async () => (await call('get_state')).show.show.cues[0], 'the film');
  await call('update_cue', {cue: {...film, loopVideo: true}}).catch(() => {});
  await call('select_preview', {ch: 0, id: film.id, index: null});
  await sleep(2000);
  await call('command', {ch: 0, cmd: 'Take', transition: 'Cut'});
  const quiet = await measure('a film on Program');
  await call('set_output', {ch: 0, settings: {...outputs[0].settings, monitor: 'BEAM', ndi: true, ndiName: 'bench'}});
  await call('outputs_sync');
  const watcher = spawn(`${standin}/watch-source`, ['bench'], {env: {...process.env, ...env}});
  let last = '';
  watcher.stdout.on('data', (text) => { last = text.toString().trim().split('\n').at(-1); });
  await until(() => last, 'pictures');
  const [first, start] = [JSON.parse(last).pictures, Date.now()];
  await measure('the same sent by NDI', quiet);
  const rate = (JSON.parse(last).pictures - first) / (Date.now() - start) * 1000;
  console.log(`received: ${rate.toFixed(1)} pictures a second`);
  watcher.kill();
  const before = usage();
  for (let i = 0; i < times; ++i) {
    await call('cast_ndi', {on: true});
    await call('cast_ndi', {on: false});
  }
  await sleep(3000);
  const after = usage();
  console.log(`${times} times on and off: ${(after.megabytes - before.megabytes).toFixed(0)} MB, ` +
              `${after.threads - before.threads} threads, ${after.files - before.files} descriptors more`);
  console.log(`load: ${os.loadavg().map((load) => load.toFixed(1)).join(' ')}`);
} finally {
  await zuno.stop();
  await desktop.stop();
  fs.rmSync(folder, {recursive: true, force: true});
}
