// Program of one Zuno on Program of another, by NDI with the stand-in library: how much later it is seen there, also
// after a moment in which the machine had no time for the second, and the pictures that are lost, by where.
//   node tests/bench/studios.mjs [seconds in which pictures are counted] [seconds without the processor; 0: no such moment]
import {execFileSync, spawn} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import {Studio, env, folder, standin} from '../e2e/studio.mjs';
import {until} from '../e2e/zuno.mjs';

const seconds = +process.argv[2] || 60, hold = +(process.argv[3] ?? 2), flash = 1.5;
const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
const [sender, receiver] = [new Studio('sender'), new Studio('receiver')];

// How much later each change between black and white came, in milliseconds.
async function measure(time) {
  const end = performance.now() + time * 1000;
  const changes = async (studio) => {
    const times = [];
    for (let last; performance.now() < end; await sleep(4)) {
      const white = (await studio.program())[0] > 128;
      if (white !== (last ?? white)) times.push({white, at: performance.now()});
      last = white;
    }
    return times;
  };
  const [sent, seen] = await Promise.all([sender, receiver].map(changes));
  return seen.flatMap(({white, at}) => {
    const cause = sent.findLast((change) => change.white === white && change.at < at);
    return cause ? [Math.round(at - cause.at)] : [];
  });
}
function tell(what, delays) {
  const sorted = [...delays].sort((a, b) => a - b);
  console.log(`${what}: ${sorted[sorted.length >> 1]} ms later (${sorted[0]} to ${sorted.at(-1)})`);
}
const page = () => receiver.zuno.evaluate('program-0', `(() => {
  const {totalVideoFrames, droppedVideoFrames} = document.querySelector('video[data-live]').getVideoPlaybackQuality();
  return {decoded: totalVideoFrames, late: droppedVideoFrames};
})()`);

try {
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `color=black:s=1280x720:r=30,drawbox=enable='lt(mod(t,${2 * flash}),${flash})':` +
                          'color=white:t=fill', '-t', '30', '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', `${folder}/flash.mp4`]);
  await sender.open();
  await receiver.open();
  await sender.call('add_sources', {paths: [`${folder}/flash.mp4`]});
  const [film] = (await sender.call('get_state')).show.show.cues;
  await sender.call('update_cue', {cue: {...film, loopVideo: true}});
  await sender.set({ndi: true, ndiName: 'Stage'});
  await receiver.set({});
  const [source] = await until(async () => { const found = await receiver.call('ndi_sources'); return found.length && found; }, 'the source');
  await receiver.call('add_stream', {url: `ndi://${source}`, name: 'in'});
  await sender.take('flash');
  await receiver.take('in');
  await receiver.shows([255, 255, 255]);
  await sleep(8000);
  tell('from Program to Program', await measure(10));

  if (hold) {
    receiver.zuno.child.kill('SIGSTOP');
    await sleep(hold * 1000);
    receiver.zuno.child.kill('SIGCONT');
    tell(`after ${hold} s without the processor`, await measure(6));
    await sleep(20000);
    tell('half a minute later', await measure(10));
  }

  const watcher = spawn(`${standin}/watch-source`, ['Stage'], {env: {...process.env, ...env}});
  let last;
  watcher.stdout.on('data', (text) => { last = JSON.parse(text.toString().trim().split('\n').at(-1)); });
  await until(() => last?.pictures > 60, 'pictures');  // the first ones find it busy with its start
  const [first, before, begin] = [last, await page(), Date.now()];
  await sleep(seconds * 1000);
  const after = await page(), time = (Date.now() - begin) / 1000;
  watcher.kill();
  const decoded = after.decoded - before.decoded;
  console.log(`${time.toFixed(0)} s, about ${Math.round(time * 30)} pictures. Not sent: ${last.skipped - first.skipped}, lost on the way: ` +
              `${last.lost - first.lost}. Decoded by the other's page: ${decoded}, too late to be shown: ${after.late - before.late}`);
  console.log(`load: ${os.loadavg().map((load) => load.toFixed(1)).join(' ')}`);
} finally {
  await receiver.close();
  await sender.close();
  fs.rmSync(folder, {recursive: true, force: true});
}
