// An evening at the console, driven by its buttons, in both languages: files go to air on a second monitor, the show
// is saved, the program ends, and all is there again.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {writePdf} from './pdf.mjs';
import {removeFolder, startDesktop, startZuno} from './zuno.mjs';

let desktop, zuno, folder;
const start = async () => {
  zuno = await startZuno(desktop, {data: path.join(folder, 'data')});
  await zuno.waitFor('main', 'S.ready && S.engine', 30000);
};
const page = (script) => zuno.evaluate('main', `(async () => { ${script} })()`);
const waitFor = (script) => zuno.waitFor('main', script, 20000);
const tile = (name) => `tiles.get(S.show.cues.find(cue => cue.displayName === '${name}').id)`;

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-evening-'));
  const media = path.join(folder, 'media');
  fs.mkdirSync(path.join(media, 'photos'), {recursive: true});
  execFileSync('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    'testsrc2=s=640x360:r=25:d=30',
    '-pix_fmt',
    'yuv420p',
    path.join(media, 'film.mp4'),
  ]);
  for (const [name, colour] of [['welcome.png', 'navy'], ['photos/one.jpg', 'teal'], ['photos/two.jpg', 'olive']]) {
    execFileSync('ffmpeg', [
      '-v',
      'error',
      '-f',
      'lavfi',
      '-i',
      `color=${colour}:s=1280x720`,
      '-frames:v',
      '1',
      path.join(media, name),
    ]);
  }
  writePdf(path.join(media, 'pages.pdf'), [1, 2, 3, 4].map((page) => [page * 25, 76, 178]));
  desktop = await startDesktop({
    size: '3200x1080',
    monitors: [
      {name: 'CONTROL', x: 0, y: 0, w: 1920, h: 1080},
      {name: 'STAGE', x: 1920, y: 0, w: 1280, h: 720},
    ],
  });
  await start();
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('the file dialog offers every kind of document', async () => {
  const offered = await page(`const real = pickFiles; let wish;
    window.pickFiles = async options => { wish = options; return []; };
    try { await showActions.addFiles(); } finally { window.pickFiles = real; }
    return wish.filters[0].extensions;`);
  for (const kind of ['pptx', 'ppt', 'pdf', 'mp4', 'png', 'mp3']) assert.ok(offered.includes(kind), kind);
});

test('inputs of every kind are added', async () => {
  await page(`await call('add_sources', { paths: ${JSON.stringify(['welcome.png', 'film.mp4', 'pages.pdf', 'photos'].map((name) => path.join(folder, 'media', name)))} });
    openWebDialog(); $('canvaUrl').value = 'https://localhost:1/'; $('canvaName').value = 'Web'; $('dlgCanva').close('ok');`);
  await waitFor('S.show.cues.length === 6');
  assert.deepEqual(await page('return S.show.cues.map(cue => cue.kind)'), [
    'Image',
    'Video',
    'Pdf',
    'Image',
    'Image',
    'Canva',
  ]);
});

test('a screen moves to its monitor, and pictures go there with each kind of take', async () => {
  await page(
    `document.querySelector('#banners button').click(); $('fsMonitor').value = 'STAGE'; $('fsMonitor').dispatchEvent(new Event('change'));`,
  );
  await waitFor(`S.output.mode === 'monitor' && S.output.device === 'STAGE'`);
  await page('toggleFullscreenMenu(false)');
  for (const [name, button] of [
    ['welcome', '#btnCut'],
    ['film', '#btnFade'],
    ['one', '[data-effect=Wipe]'],
    ['two', '[data-effect=Zoom]'],
  ]) {
    await page(`${tile(name)}.click()`);
    await waitFor(`S.engine.preview?.cue.displayName === '${name}' && !document.querySelector('${button}').disabled`);
    await page(`document.querySelector('${button}').click()`);
    await waitFor(`S.engine.program?.cue.displayName === '${name}' && ${tile(name)}.classList.contains('pgm')`);
    await new Promise((done) => setTimeout(done, 160)); // sooner, the engine takes the next press for a bounce
  }
});

test('the T-bar mixes and takes, Next turns the pages', async () => {
  await page(`${tile('pages')}.click()`);
  await waitFor(`previewReady() && S.engine.preview.cue.displayName === 'pages'`);
  const track =
    await page(`const at = document.querySelector('.tbar-track').getBoundingClientRect(), window = await windowRect();
    return { left: window.x + at.left, y: window.y + at.top + 1, width: at.width }`);
  const mouse = (...args) => execFileSync('xdotool', args.map(String), {env: desktop.env});
  mouse('mousemove', track.left + 1, track.y, 'mousedown', 1);
  mouse('mousemove', track.left + track.width / 2, track.y);
  await waitFor(`Math.abs($('tbar').getAttribute('aria-valuenow') - 50) < 5`);
  mouse('mousemove', track.left + track.width + 40, track.y, 'mouseup', 1);
  await waitFor(`S.engine.program.cue.displayName === 'pages' && $('tbar').getAttribute('aria-valuenow') === '0'`);
  assert.notEqual(await page('return document.activeElement.id'), 'tbar', 'the keyboard is the show\'s again');
  await page(
    `document.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown', code: 'PageDown', bubbles: true }))`,
  );
  await waitFor(`S.engine.program.info.itemIndex === 2 && $('pgmPos').textContent.startsWith('Page 2/4')`);
});

test('a click on the film in Preview starts it over at its end only', async () => {
  const clickAt = async (time) => {
    await page(`previewPlayer().currentTime = ${time}; window.restarts = S.engine.preview.render.restart;
      ${tile('film')}.click()`);
    await waitFor('S.engine.preview.render.restart !== restarts');
    return page('return previewPlayer().currentTime');
  };
  await page(`${tile('film')}.click()`);
  await waitFor('previewReady() && previewPlayer()?.duration > 29');
  assert.equal(await clickAt(10), 10);
  assert.equal(await clickAt('previewPlayer().duration'), 0);
});

test('a layer that is moved keeps its picture in Preview', async () => {
  const save = (id, zoom) => page(`const [film, welcome] = ['film', 'welcome'].map(name => S.show.cues.find(cue => cue.displayName === name).id);
    return call('multi_save', { id: ${id}, name: 'Both', proxy: false,
                                layers: [{ cue: welcome, layout: {} }, { cue: film, layout: { zoom: ${zoom} } }] })`);
  const id = JSON.stringify(await save(null, 0.5));
  const film = `$('pvwScreen').querySelector('video')`;
  await page(`call('select_preview', { ch: 0, id: ${id} })`);
  await waitFor(`${film}?.readyState >= 2 && ${film}.style.transform.includes('0.5')`);
  await page(`window.before = ${film}`);
  await save(id, 0.25);
  await waitFor(`${film}?.style.transform.includes('0.25')`);
  assert.ok(await page(`return ${film} === before && before.muted`));
  await page(`call('remove_cue', { id: ${id} })`);
});

test('a monitor that is plugged in is offered', async () => {
  await page(`await call('add_output')`);
  await waitFor('S.outputs.length === 2');
  desktop.xrandr('--setmonitor', 'SIDE', '640/160x360/90+1920+720', 'none');
  await waitFor(`$('dlgConfirm').open && $('confirmText').textContent.includes('SIDE')`);
  await page(`$('dlgConfirm').close('ok')`);
  await waitFor(`S.outputs[1].device === 'SIDE'`);
  await page(`removeOutput(1); $('dlgConfirm').close('ok')`);
  await waitFor('S.outputs.length === 1');
});

test('Settings sends what was edited there and keeps what changed meanwhile', async () => {
  await page(`openSettings(); outDraft[0].settings.name = 'Main';
    await call('set_output', { ch: 0, settings: { ...S.outputs[0].settings, fadeMs: 700 } }); $('outAdd').click()`);
  await waitFor('outDraft.length === 2');
  await page(`$('dlgSettings').close('ok')`);
  await waitFor(`S.outputs[0].settings.name === 'Main'`);
  assert.equal(await page('return S.outputs[0].settings.fadeMs'), 700);
  await page(`removeOutput(1); $('dlgConfirm').close('ok')`);
  await waitFor('S.outputs.length === 1');
});

test('the Program tile shows what is on air', async () => {
  await waitFor(`!$('pgmFrame').hidden && $('pgmFrame').width > 300`);
});

test('the console speaks Vietnamese', async () => {
  await page(`openSettings(); $('selLang').value = 'vi'; $('selLang').dispatchEvent(new Event('change'))`);
  await waitFor(`document.documentElement.lang === 'vi' && $('pgmPos').textContent.startsWith('Trang 2/4')`);
  await page(`for (const name of ['general', 'outputs', 'keys', 'perf']) setTab(name); $('dlgSettings').close('ok');
    for (const cue of S.show.cues) { editCue(cue); $('dlgCue').close('cancel'); } await openCast('rec'); $('dlgCastRec').close('cancel'); openMultiDialog(); $('dlgMulti').close('cancel');`);
});

test('the show is saved, the program ends, and all is there again', async () => {
  await page(`endProgram(); $('dlgConfirm').close('ok')`);
  await waitFor('!S.engine.program');
  await page(`await call('save_show', { path: ${JSON.stringify(path.join(folder, 'evening.zushow'))} })`);
  await page(`invoke('quit_app', {}); return 1`).catch(() => {});  // the page may go before it answers
  assert.equal(await zuno.exitCode(), 0);
  await zuno.stop();
  await start();
  assert.deepEqual(await page('return [S.show.cues.length, S.output.device, document.documentElement.lang]'), [
    6,
    'STAGE',
    'vi',
  ]);
  await page(
    `await call('new_show'); await call('open_show', { path: ${JSON.stringify(path.join(folder, 'evening.zushow'))} })`,
  );
  await waitFor(`S.show.cues.length === 6 && $('showName').textContent === 'evening.zushow'`);
});

test('no page reported a fault', () => {
  assert.deepEqual(zuno.log().filter((line) => / UI: |\[ERROR\]/.test(line)), []);
});
