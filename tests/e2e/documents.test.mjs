// Documents and videos on their way to the screen: pages that are there when they are asked for, copies of what the
// pages cannot play.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {fileURLToPath} from 'node:url';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

const makeSamples = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../samples/make-samples');
let desktop, zuno, folder;

const main = (script) => zuno.evaluate('main', script);
const call = (name, args = {}) => main(`invoke('${name}', ${JSON.stringify(args)})`);
const cues = async () => (await call('get_state')).show.show.cues;
const cueOf = async (file) => (await cues()).find((cue) => cue.source === file);
// What the console was told last of the first screen.
const bus = (name) => main(`window.engineNow?.channels[0].${name}`);
const onProgram = (part) => until(async () => (await zuno.evaluate('program-0', 'shown')).some((key) => key.includes(part)),
                                  `${part} on Program`, 60000);

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-documents-'));
  execFileSync(makeSamples, [folder, 'anim_test.pdf']);
  desktop = await startDesktop();
  zuno = await startZuno(desktop);
  await main(`listen('engine', (now) => { window.engineNow = now.payload ?? now; });
              listen('prerender', (list) => { window.prerender = list.payload ?? list; }); 0`);
  await zuno.waitFor('program-0', "typeof invoke === 'function'");
  await zuno.evaluate('program-0', `window.shown = []; const told = invoke;
    window.invoke = (name, args) => { if (name === 'frame_shown') shown.push(args.key); return told(name, args); }; 0`);
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('a PDF is made ready, shown page by page, and anew when the file has changed', async () => {
  const file = path.join(folder, 'anim_test.pdf');
  await call('add_sources', {paths: [file]});
  await until(async () => main(`window.prerender?.[0]?.total > 0 && prerender[0].done === prerender[0].total`),
              'every page is made', 60000);
  const pdf = await until(async () => { const cue = await cueOf(file); return cue.issues.length && cue; }, 'the check ends');
  assert.deepEqual(pdf.issues, ['4 pages']);
  await until(async () => (await call('cue_thumbs'))[0].thumb?.endsWith('/p1_320x180.png'), 'the tile has a picture');

  const load = async (pages) => {
    await call('select_preview', {ch: 0, id: pdf.id, index: null});
    await until(async () => {
      const now = await bus('preview');
      return now?.info.itemCount === pages && now.render.path?.startsWith('zupage:');
    }, 'the page is in Preview');
    await call('command', {ch: 0, cmd: 'Take', transition: null});
  };
  await load(4);
  await onProgram('-p1-');
  for (const page of [2, 3, 4]) {
    await call('program_goto', {ch: 0, index: page});
    await onProgram(`-p${page}-`);
  }

  const before = (await bus('program')).render.path;

  // Another document under the same name, while the old one is on the air.
  fs.rmSync(path.join(zuno.data, 'cache/pdf'), {recursive: true});
  execFileSync('pdfseparate', ['-f', '3', '-l', '3', file, path.join(folder, 'page.pdf')]);
  fs.renameSync(path.join(folder, 'page.pdf'), file);
  await call('recheck');
  await until(async () => (await cueOf(file)).issues[0] === '1 pages', 'the new page count');
  await load(1);
  await until(async () => (await bus('program')).info.itemCount === 1, 'the new document is on Program');
  const now = (await bus('program')).render.path;
  assert.notEqual(now.split('-')[0], before.split('-')[0]);
  await onProgram(now);
});

test('videos that the pages cannot play get a copy that plays', async () => {
  const clips = {'a.avi': ['mpeg4'], 'b.mkv': ['libx264'], 'c.mp4': ['libx265', '-x265-params', 'log-level=none', '-tag:v', 'hvc1']};
  for (const [name, codec] of Object.entries(clips)) {
    execFileSync('ffmpeg', ['-nostdin', '-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=640x360:r=25:d=2', '-f', 'lavfi', '-i',
                            'sine=d=2', '-c:v', ...codec, path.join(folder, name)]);
  }
  // The file dialog does not offer the first two; a show may name them.
  const cue = (name, i) => ({id: `00000000-0000-4000-8000-00000000000${i}`, kind: 'Video', source: path.join(folder, name),
                             displayName: name, startIndex: 1, autoPlay: true, loopVideo: true});
  const show = path.join(folder, 'show.json');
  fs.writeFileSync(show, JSON.stringify({version: 2, name: 'clips', cues: Object.keys(clips).map(cue), outputs: []}));
  await call('open_show', {path: show});

  for (const name of Object.keys(clips)) {
    const {id} = await cueOf(path.join(folder, name));
    await call('select_preview', {ch: 0, id, index: null});
    // The Preview changes to the copy by itself.
    const copy = await until(async () => {
      const now = await bus('preview');
      return now?.cue.id === id && now.render.path?.endsWith('play.mp4') && now.render.path;
    }, `the copy of ${name}`, 60000);
    await call('command', {ch: 0, cmd: 'Take', transition: null});
    await zuno.waitFor('program-0', `[...document.querySelectorAll('video')].some(
      (video) => video.src.includes('${copy}') && video.videoWidth === 640 && video.currentTime > 0.2)`, 20000);
    const remark = async () => (await cueOf(path.join(folder, name))).issues[0];
    await until(async () => /plays the H\.264 copy made by Zuno$/.test(await remark()), 'the remark');
  }
});

test('a film is no overlay while its copy is being made: it would be heard and not seen', async () => {
  const file = path.join(folder, 'phone.mp4');
  execFileSync('ffmpeg', ['-nostdin', '-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1280x720:r=30:d=20', '-f', 'lavfi', '-i',
                          'sine=d=20', '-c:v', 'libx265', '-preset', 'ultrafast', '-x265-params', 'log-level=none', '-tag:v', 'hvc1', file]);
  await call('add_sources', {paths: [file]});
  const {id} = await cueOf(file);
  const toggle = () => call('overlay_toggle', {ch: 0, slot: 0, preview: false, cueId: id});
  await assert.rejects(toggle(), /phone: still being converted so that it can play; its tile shows how far it is/);
  assert.ok(!await main('S.output.overlays?.[0]'));

  await until(async () => /plays the H\.264 copy/.test((await cueOf(file)).issues[0]), 'the copy', 120000);
  await toggle();
  await zuno.waitFor('overlay-0', `[...document.querySelectorAll('video')].some(
    (video) => video.src.includes('play.mp4') && video.videoWidth === 1280 && video.currentTime > 0.2)`, 20000);
  await call('overlay_clear', {ch: 0});
});

test('films stand upright however the phone was held, on their tiles and with picture effects on Program', async () => {
  // Red above blue, once it is turned as the file asks.
  const clips = {'upright.mp4': ['transpose=cclock', 270], 'upside-down.mp4': ['hflip,vflip', 180]};
  const colours = (picture) => `(() => {
    const pen = new OffscreenCanvas(4, 4).getContext('2d');
    pen.drawImage(${picture}, 0, 0, 4, 4);
    const [top, bottom] = [5, 9].map((at) => pen.getImageData(0, 0, 4, 4).data.slice(at * 4, at * 4 + 3));
    return top[0] > 150 && top[2] < 90 && bottom[0] < 90 && bottom[2] > 150;
  })()`;
  for (const [name, [filters, rotate]] of Object.entries(clips)) {
    const file = path.join(folder, name);
    const lying = path.join(folder, 'lying.mp4');
    execFileSync('ffmpeg', ['-nostdin', '-v', 'error', '-y', '-f', 'lavfi', '-i', 'color=red:s=360x320:d=5', '-f', 'lavfi', '-i',
                            'color=blue:s=360x320:d=5', '-filter_complex', `vstack,${filters}`, '-pix_fmt', 'yuv420p', lying]);
    execFileSync('ffmpeg', ['-nostdin', '-v', 'error', '-i', lying, '-c', 'copy', '-metadata:s:v', `rotate=${rotate}`, file]);
    await call('add_sources', {paths: [file]});
    const {id} = await cueOf(file);
    await zuno.waitFor('main', colours(`tiles.get('${id}').querySelector('.picture img')`));
    await main(`updateCue('${id}', {layout: {zoom: 1, vignette: 0.1}})`);
    await call('select_preview', {ch: 0, id, index: null});
    await until(async () => (await bus('preview'))?.cue.id === id && (await bus('preview')).info.state === 'Ready', 'Preview');
    await call('command', {ch: 0, cmd: 'Take', transition: 'Cut'});
    await zuno.waitFor('program-0', `document.querySelector('video[src*="${name}"] ~ canvas')?.width > 0 &&
      ${colours(`document.querySelector('video[src*="${name}"] ~ canvas')`)}`, 20000);
  }
});

test('a conversion that the end of the program breaks off leaves nothing', async () => {
  const file = path.join(folder, 'long.mp4');
  execFileSync('ffmpeg', ['-nostdin', '-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1280x720:r=30:d=30', '-c:v', 'mpeg4', file]);
  await call('add_sources', {paths: [file]});
  const parts = () => fs.readdirSync(path.join(zuno.data, 'cache/video'))
    .flatMap((set) => fs.readdirSync(path.join(zuno.data, 'cache/video', set))).filter((name) => name !== 'play.mp4');
  await until(() => parts().length > 0, 'the conversion has begun', 30000);
  await call('quit_app').catch(() => {});  // the answer may not find its way back
  await zuno.exitCode();
  assert.deepEqual(parts(), []);
});
