// What the operator looks at beside the console: one input large, and a monitor wall.
import assert from 'node:assert/strict';
import {execFileSync, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, files;
const cues = {};
const call = (command, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(command)}, ${JSON.stringify(args)})`);
const press = (key) => execFileSync('xdotool', ['key', key], {env: desktop.env});
const COLOURS = {red: [255, 0, 0], green: [0, 255, 0], blue: [0, 0, 255]};
const shows = (colour, x, y) => until(async () => {
  const pixel = await desktop.pixel(x, y);
  return COLOURS[colour].every((value, i) => Math.abs(value - pixel[i]) < 30);
}, `${colour} at ${x}, ${y}`);
const cut = async () => {
  await new Promise((done) => setTimeout(done, 160)); // sooner, the engine takes the next press for a bounce
  await call('command', {ch: 0, cmd: 'Take', transition: 'Cut'});
};
const take = async (name) => {
  await call('select_preview', {ch: 0, id: cues[name]});
  await cut();
};

before(async () => {
  files = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-views-'));
  for (const colour of Object.keys(COLOURS)) {
    execFileSync('convert', ['-size', '640x360', `xc:rgb(${COLOURS[colour]})`, `PNG24:${files}/${colour}.png`]);
  }
  const monitor = (name, x, w, h) => ({name, x, y: 0, w, h});
  desktop = await startDesktop({size: '3200x900',
                                monitors: [monitor('DESK', 0, 1600, 900), monitor('BEAM', 1600, 640, 360), monitor('WALL', 2240, 960, 540)]});
  zuno = await startZuno(desktop);
  assert.equal((await call('multiview_state')).preview, null);
  const {outputs} = await call('get_state');
  await call('set_output', {ch: 0, settings: {...outputs[0].settings, monitor: 'BEAM'}});
  await call('add_sources', {paths: Object.keys(COLOURS).map((colour) => `${files}/${colour}.png`)});
  for (const cue of (await call('get_state')).show.show.cues) cues[cue.displayName] = cue.id;
  await take('red');
  await shows('red', 1920, 180);
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(files);
});

test('a click on an input shows it large, another one closes it, and the keys of the show go on working', async () => {
  const click = (colour) => zuno.evaluate('main', `document.querySelector('.tile[data-id="${cues[colour]}"] .tview').click()`);
  const visible = (state) => zuno.waitFor('inputview', `document.visibilityState === '${state}'`);
  await click('blue');
  await shows('blue', 800, 450);
  await click('red');  // on Program
  await shows('red', 800, 450);
  await zuno.waitFor('inputview', "!!document.querySelector('#media canvas')");
  await take('green');  // the view goes on with the input's own picture
  await zuno.waitFor('inputview', "!!document.querySelector('#media img')");
  await shows('red', 800, 450);
  await zuno.waitFor('inputview', 'document.hasFocus()');
  press('b');
  await until(async () => (await call('get_state')).outputs[0].curtain === 'Black', 'the key B covers the screen');
  press('b');
  press('Escape');
  await visible('hidden');
  await zuno.waitFor('main', 'document.hasFocus()');
});

test('the Program tile shows the screen itself, and the pen draws there on it', async () => {
  const monitor = () => execFileSync('xwininfo', ['-name', 'Zuno Program monitor'], {env: desktop.env, encoding: 'utf8'});
  const shown = (state) => until(() => monitor().includes('IsViewable') === state, `the window in the tile: ${state}`);
  const tile = JSON.parse(await zuno.evaluate('main', `windowRect().then(({x, y}) => {
    const box = $('pgmScreen').getBoundingClientRect();
    return JSON.stringify({x: x + box.x, y: y + box.y, w: box.width, h: box.height});
  })`));
  const at = (x, y) => [Math.round(tile.x + tile.w * x), Math.round(tile.y + tile.h * y)];
  const mouse = (...args) => execFileSync('xdotool', args.map(String), {env: desktop.env});
  await take('blue');
  await shows('blue', ...at(0.5, 0.5));
  await shown(true);

  await call('ink_set', {state: {on: true, tool: 'pen', color: '#ff0000', width: 40, autoClear: false}});
  await zuno.waitFor('main', "document.body.classList.contains('pen-on')");
  await zuno.waitFor('overlay-0', "document.readyState === 'complete'");
  mouse('mousemove', ...at(0.25, 0.5), 'mousedown', 1);
  for (let x = 0.25; x <= 0.75; x += 0.05) mouse('mousemove', ...at(x, 0.5));
  mouse('mouseup', 1);
  await shows('red', 1920, 180);
  await shows('red', ...at(0.5, 0.5));
  await call('ink_cmd', {cmd: 'clear'});
  await call('ink_set', {state: {on: false, tool: 'pen', color: '#ff0000', width: 4, autoClear: true}});
  await shows('blue', ...at(0.5, 0.5));

  const settings = (open) => zuno.evaluate('main', open ? "$('btnRecSet').click()" : "document.querySelector('dialog[open]').close()");
  await settings(true);
  await shown(false);
  await settings(false);
  await shown(true);
  const console = () => execFileSync('xdotool', ['search', '--name', '^Zuno .* - '], {env: desktop.env, encoding: 'utf8'}).trim().split('\n')[0];
  mouse('windowminimize', console());
  await shown(false);
  mouse('windowactivate', console());
  await shown(true);
  await take('green');
  await shows('green', ...at(0.5, 0.5));
});

test('a wall fills its monitor, follows a take, and leaves the screen of the show alone', async () => {
  const {config} = await call('multiview_get', {idx: 0});
  await call('multiview_set', {idx: 0, config: {...config, mode: 'fullscreen', monitor: 'WALL'}});
  const program = [2240 + 720, 135];
  await shows('green', ...program);
  await call('select_preview', {ch: 0, id: cues.blue});
  await shows('blue', 2240 + 240, 135);
  await cut();
  await shows('blue', ...program);
  await zuno.waitFor('multiview', "document.querySelector('.tally-pgm .name')?.textContent === 'blue'");

  await call('multiview_set', {idx: 1, config: {...config, mode: 'fullscreen', monitor: 'BEAM'}});
  await zuno.waitFor('multiview2', "document.querySelectorAll('.tile').length > 2");
  assert.deepEqual(await desktop.pixel(1700, 340), COLOURS.blue);  // where the wall has an input's name
  await call('multiview_set', {idx: 1, config: {...config, mode: 'off'}});

  desktop.xrandr('--delmonitor', 'WALL');
  await until(async () => (await desktop.pixel(...program))[2] !== 255, 'the wall goes with its monitor');
  desktop.xrandr('--setmonitor', 'WALL', '960/960x540/540+2240+0', 'none');
  await shows('blue', ...program);
  await zuno.waitFor('multiview', 'screenX === 2240 && innerWidth === 960');
});

test('a title that stands large or on a wall says its new name', async () => {
  const title = `{...ZunoTitle.DEFAULTS, title: 'A', accent: '#00ff00'}`;
  const id = await zuno.evaluate('main', `invoke('title_save', {id: null, name: 'Name', cfg: ${title}, html: ZunoTitle.html(${title})})`);
  await call('select_preview', {ch: 0, id});
  await call('input_view_open', {id});
  const tile = (test) => `[...document.querySelectorAll('.tile')].find((tile) => ${test})?.querySelector('iframe')`;
  const frames = [['inputview', "document.querySelector('iframe')"],
                  ['multiview', tile("tile.classList.contains('pvw')")],
                  ['multiview', tile("tile.classList.contains('in') && tile.textContent.includes('Name')")]];
  // The bar behind the name is as long as the name.
  const places = [];
  for (const [label, frame] of frames) {
    await zuno.waitFor(label, `!!${frame}`);
    places.push(await zuno.evaluate(label, `(({x, y, width, height}) =>
      [[0.075, 0.35].map((part) => Math.round(screenX + x + part * width)), Math.round(screenY + y + 0.772 * height)])(${frame}.getBoundingClientRect())`));
  }
  for (const [[begin], y] of places) await shows('green', begin, y);
  for (const [[, middle], y] of places) assert.notDeepEqual(await desktop.pixel(middle, y), COLOURS.green);
  await call('function_run', {function: 'SetText', input: 'Name', value: 'A name as long as half the picture'});
  for (const [[, middle], y] of places) await shows('green', middle, y);
  await call('input_view_close');
  await call('select_preview', {ch: 0, id: cues.green});
  await call('remove_cue', {id});
});

test('a wall marks all that the audience sees, begins with the input asked for, and forgets a Program that has ended', async () => {
  const {config} = await call('multiview_get', {idx: 0});
  await call('multiview_set', {idx: 0, config: {...config, firstInput: 1}});
  const names = (tiles, wanted) => zuno.waitFor('multiview',
    `[...document.querySelectorAll('${tiles}:not([hidden]) .name')].map((name) => name.textContent).join() === '${wanted}'`);
  await names('.in', 'green,blue');
  await names('.in.tally-pgm', 'blue');
  await call('overlay_toggle', {ch: 0, slot: 0, preview: false, cueId: cues.green});
  await names('.in.tally-pgm', 'green,blue');
  await call('overlay_clear', {ch: 0});
  await names('.in.tally-pgm', 'blue');
  await call('end_program', {ch: 0});
  await zuno.waitFor('multiview', "!!document.querySelector('.pgm .ph')");

  execFileSync('xdotool', ['mousemove', '2960', '135', 'click', '1'], {env: desktop.env});
  await zuno.waitFor('multiview', 'document.hasFocus()');
  press('Escape');
  await zuno.waitForLog('Multiview: window');
});

test('a screen of the show gives its place to the wall and takes it back', async () => {
  const window = async () => {
    const {winX, winY, winW, winH} = (await call('multiview_get', {idx: 0})).config;
    return {winX, winY, winW, winH};
  };
  const {settings} = (await call('get_state')).outputs[0];
  const preview = [1600 + 160, 60], program = [1600 + 480, 60];
  await take('red');
  await call('select_preview', {ch: 0, id: cues.green});
  const place = execFileSync('xwininfo', ['-name', 'Zuno Multiview'], {env: desktop.env, encoding: 'utf8'})
    .match(/upper-left X: +(\S+)\n.*upper-left Y: +(\S+)\n[^]*Width: (\d+)\n.*Height: (\d+)/).slice(1);
  await until(async () => Object.values(await window()).join() === place.join(), 'the place of the window is known');
  const before = await window();
  await call('set_output', {ch: 0, settings: {...settings, multiview: true}});
  await shows('green', ...preview);
  await shows('red', ...program);  // and not the wall itself
  assert.deepEqual(await window(), before);  // it goes back there
  await cut();
  await shows('green', ...program);
  desktop.xrandr('--delmonitor', 'BEAM');
  await zuno.waitForLog('Output screen lost BEAM');
  desktop.xrandr('--setmonitor', 'BEAM', '640/640x360/360+1600+0', 'none');
  await zuno.waitForLog('Output screen BEAM reconnected');
  await shows('green', ...program);
  await call('set_output', {ch: 0, settings});
  await shows('green', ...preview);
  await shows('green', 1600 + 320, 340);
});

test('a recorded wall never turns black, wherever its window goes', async () => {
  const set = async (changes) => {
    const {config} = await call('multiview_get', {idx: 0});
    await call('multiview_set', {idx: 0, config: {...config, ...changes}});
  };
  await set({mode: 'off'});
  const {config} = await call('cast_get');
  Object.assign(config.recorders[0], {source: 'mv', folder: files, format: 'mp4'});
  Object.assign(config.recorders[0].quality, {width: 640, height: 360});
  await call('cast_set', {config, clearKeys: null});
  const {outputs: [{path: film}]} = await call('cast_record', {on: true});
  const recorded = (secs) => until(async () => (await call('cast_get')).status.outputs[0].secs > secs, `${secs} s are recorded`);
  await recorded(0.2);
  for (const changes of [{mode: 'window', winW: 640, winH: 360}, {mode: 'fullscreen', monitor: 'WALL'}, {mode: 'window'}]) await set(changes);
  const window = execFileSync('xdotool', ['search', '--name', '^Zuno Multiview$'], {env: desktop.env, encoding: 'utf8'}).trim();
  execFileSync('xdotool', ['windowminimize', window], {env: desktop.env});
  await until(async () => (await call('multiview_get', {idx: 0})).config.mode === 'off', 'the wall is drawn out of sight');
  await recorded(3);
  await call('cast_record', {on: false});
  const report = spawnSync('ffmpeg', ['-nostats', '-i', film, '-vf', 'blackdetect=d=0.01:pix_th=0.06', '-f', 'null', '-'], {encoding: 'utf8'});
  assert.match(report.stderr, /video:/);
  assert.doesNotMatch(report.stderr, /black_start/);
  await until(() => zuno.page('multiview').then((page) => !page || page.closed), 'nobody needs it any more');
});
