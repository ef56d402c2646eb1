// One output on a monitor of its own, whose pages a test drives as the program would: by events.
import {execFileSync, spawn} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {removeFolder, startDesktop, startZuno} from '../e2e/zuno.mjs';

const SIZE = {w: 640, h: 360};
const SETTINGS = {aspect: 'R16x9', fit: 'Fit', transition: 'Cut', fadeMs: 300};

export const COLOURS = {
  red: [255, 0, 0], blue: [0, 0, 255], white: [255, 255, 255],  // images
  yellow: [255, 255, 0], magenta: [255, 0, 255], cyan: [0, 255, 255],  // videos
};

function makeMedia(folder) {
  const run = (program, args) => execFileSync(program, args, {stdio: ['ignore', 'ignore', 'inherit']});
  for (const name of ['red', 'blue', 'white']) run('convert', ['-size', '1280x720', `xc:${name}`, `${folder}/${name}.png`]);
  // Green left, grey right, a red middle: what a key keeps and what it removes.
  run('convert', ['-size', '900x600', 'gradient:', '-fill', 'lime', '-draw', 'rectangle 0,0 299,599', '-fill', 'red',
                  '-draw', 'rectangle 300,0 599,599', '-fill', 'gray(50%)', '-draw', 'rectangle 600,0 899,599', `${folder}/key.png`]);
  for (const name of ['yellow', 'magenta', 'cyan']) {
    run('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', `color=${name}:s=640x360:r=30:d=8`, '-f', 'lavfi', '-i', 'sine=300:d=8',
                   '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac', `${folder}/${name}.mp4`]);
  }
}

// `settings` are the program's own, as in its file.
export async function startOutput({settings = {}, env = {}} = {}) {
  const desktop = await startDesktop({
    size: '1920x720', sound: true,
    monitors: [{name: 'CONSOLE', x: 0, y: 0, w: 1280, h: 720}, {name: 'OUTPUT', x: 1280, y: 0, ...SIZE}],
  });
  const data = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-pages-'));
  const media = path.join(data, 'cache', 'media');  // pages may load everything in the cache
  fs.mkdirSync(media, {recursive: true});
  makeMedia(media);
  fs.writeFileSync(path.join(data, 'autosave.zushow'),
                   JSON.stringify({version: 2, name: 'Pages', cues: [], outputs: [{name: 'Output', monitor: 'OUTPUT'}]}));
  fs.writeFileSync(path.join(data, 'settings.json'), JSON.stringify(settings));
  const zuno = await startZuno(desktop, {data, env});
  let last = 0;

  const output = {
    desktop, zuno, media,
    image: (name) => ({type: 'image', path: `${media}/${name}.png`}),
    video: (name, more) => ({type: 'video', path: `${media}/${name}.mp4`, playing: true, looped: true, muted: true, restart: 0,
                             volume: 100, seek: 0, seekTo: 0, rate: 1, ...more}),
    emit: (page, event, payload) => zuno.evaluate('main', `emitTo(${JSON.stringify(page)}, ${JSON.stringify(event)}, ${JSON.stringify(payload)})`),
    program: (script) => zuno.evaluate('program-0', script),
    waitFor: (script, milliseconds) => zuno.waitFor('program-0', script, milliseconds),
    // Sends a description without waiting; the answer is its number.
    async send(render, {settings = {}, layout = null, cue = null} = {}) {
      const id = 1000 + ++last;
      await output.emit('program-0', 'render', {render, settings: {...SETTINGS, ...settings}, layout, cue, id});
      return id;
    },
    isShown: (id) => output.waitFor(`calls.some(([name, args]) => name === 'program_shown' && args.id === ${id})`),
    async show(render, options) { await output.isShown(await output.send(render, options)); },
    async stop() {
      await zuno.stop();
      await desktop.stop();
      await removeFolder(data);
    },
  };
  for (const page of ['program-0', 'overlay-0', 'curtain-0']) {
    await zuno.waitFor(page, "document.readyState === 'complete' && typeof invoke === 'function'", 30000);
    await zuno.evaluate(page, `window.calls = []; const realInvoke = invoke;
      window.invoke = (name, args) => { calls.push([name, args, performance.now()]); return realInvoke(name, args); }; 0`);
  }
  return output;
}

// What the monitor shows, at 50 pictures a second, each shrunk to 16 x 9 points.
export function watchMonitor(desktop) {
  const {w, h} = SIZE;
  const grab = spawn('ffmpeg', ['-v', 'error', '-f', 'x11grab', '-framerate', '50', '-video_size', `${w}x${h}`, '-draw_mouse', '0',
                                '-i', `${desktop.display}+1280,0`, '-vf', 'scale=16:9:flags=neighbor', '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-'],
                     {env: desktop.env, stdio: ['ignore', 'pipe', 'inherit']});
  const length = 16 * 9 * 3;
  const pictures = [];
  let rest = Buffer.alloc(0);
  grab.stdout.on('data', (data) => {
    rest = Buffer.concat([rest, data]);
    for (; rest.length >= length; rest = rest.subarray(length)) pictures.push(rest.subarray(0, length));
  });
  return {pictures, async stop() {
    const ended = new Promise((resolve) => { grab.once('close', resolve); });
    grab.kill('SIGINT');
    await ended;
  }};
}
