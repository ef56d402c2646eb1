// What the output pages cost, by hand:  node tests/pages/bench.mjs [changes]
// Judge the figures by the reference: a fixed sum that takes about 0.03 s on an idle machine.
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import {startOutput} from './output.mjs';

const changes = Number(process.argv[2] || 200);
const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));

function family(root) {
  const found = [root];
  for (const line of execFileSync('ps', ['-eo', 'pid,ppid', '--no-headers', '--sort=start_time'], {encoding: 'utf8'}).trim().split('\n')) {
    const [pid, parent] = line.trim().split(/\s+/).map(Number);
    if (found.includes(parent)) found.push(pid);
  }
  return found;
}
const sum = (root, read) => family(root).reduce((total, pid) => { try { return total + read(pid); } catch { return total; } }, 0);
const megabytes = (root) => Math.round(sum(root, (pid) => +/Pss:\s+(\d+)/.exec(fs.readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))[1]) / 1024);
const seconds = (root) => sum(root, (pid) => {
  const fields = fs.readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/^.*\) /s, '').split(' ');
  return (+fields[11] + +fields[12]) / 100;
});

const output = await startOutput();
const {image, video, zuno} = output;
const pid = zuno.child.pid;
try {
  const begun = performance.now();
  for (let i = 0, total = 0; i < 1e8; i++) total = (total + i) | 0;
  console.log(`reference             ${((performance.now() - begun) / 1000).toFixed(3)} s`);

  await output.program(`window.painted = 0; const realTransfer = ImageBitmapRenderingContext.prototype.transferFromImageBitmap;
    ImageBitmapRenderingContext.prototype.transferFromImageBitmap = function (picture) { painted++; realTransfer.call(this, picture); }; 0`);
  const film = `${output.media}/film.mp4`;
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=30:d=12', '-c:v', 'libx264', '-preset', 'ultrafast',
                          '-pix_fmt', 'yuv420p', film]);
  const idle = seconds(pid);
  await sleep(3000);
  const base = (seconds(pid) - idle) / 3;
  const overlay = {cueId: '', name: '', kind: 'image', src: `${output.media}/key.png`, loop: true, muted: true, volume: 100, layout: {zoom: 0.3}};
  await output.emit('overlay-0', 'overlays', [overlay, null, null, null, null, null, null, null]);
  for (const [name, layout] of [['1080p30 with overlay', null], ['1080p30, green keyed', {chroma: true}]]) {
    await output.show({...video('cyan'), path: film}, {layout});
    await sleep(1000);
    const quality = "(({totalVideoFrames: total, droppedVideoFrames: dropped}) => ({total, dropped}))(document.querySelector('video').getVideoPlaybackQuality())";
    const painted = await output.program('painted');
    const [before, cpu] = [await output.program(quality), seconds(pid)];
    await sleep(8000);
    const [now, used] = [await output.program(quality), seconds(pid) - cpu];
    const frames = layout ? `${((await output.program('painted') - painted) / 8).toFixed(1)} pictures a second`
      : `${now.dropped - before.dropped} of ${now.total - before.total} frames dropped`;
    console.log(`${name.padEnd(21)} ${frames}, ${(used / 8 - base).toFixed(2)} of a core above the idle program's ${base.toFixed(2)}`);
  }

  const times = [];
  for (let i = 0; i < 20; i++) {
    const next = image(['red', 'blue', 'white'][i % 3]);
    await output.emit('program-0', 'preview-render', next);
    await sleep(200);
    const id = await output.send(next);
    await output.isShown(id);
    times.push(await output.program(`calls.find(([name, args]) => name === 'program_shown' && args.id === ${id})[2] - renderAt`).catch(() => NaN));
    await output.program("window.renderAt ??= (listen('render', () => { window.renderAt = performance.now(); }), 0); 0");
  }
  const sorted = times.filter(Number.isFinite).sort((a, b) => a - b);
  console.log(`preloaded image       median ${sorted[sorted.length >> 1]?.toFixed(0)} ms, longest ${sorted.at(-1)?.toFixed(0)} ms until painted`);

  const contents = [image('red'), video('yellow'), image('blue'), video('cyan')];
  for (let i = 1; i <= changes; i++) {
    await output.show(contents[i % 4], {layout: i % 8 === 1 ? {chroma: true} : null});
    if (i === 20 || i === changes) {
      await sleep(3000);
      console.log(`memory                ${megabytes(pid)} MB after ${i} changes`);
    }
  }
} finally {
  await output.stop();
}
