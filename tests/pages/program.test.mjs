// The Program page: what the audience sees while contents change, and what edits on air do.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import {after, before, test} from 'node:test';
import {until} from '../e2e/zuno.mjs';
import {COLOURS, startOutput, watchMonitor} from './output.mjs';

let output, image, video;
before(async () => {
  output = await startOutput();
  ({image, video} = output);
});
after(() => output?.stop());

const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
const key = () => output.program('current.key');

// The page would show in the end whatever it waits for.
async function withoutLimit(work) {
  await output.program('window.realTimeout = setTimeout; setTimeout = (work, ms) => (ms < 8000 ? realTimeout(work, ms) : 0); 0');
  try {
    await work();
  } finally {
    await output.program('setTimeout = realTimeout; 0');
  }
}

// The colour of what the monitor shows, or those of its parts.
function nameOf(picture) {
  const points = new Set();
  for (let i = 0; i < picture.length; i += 3) {
    const near = Object.keys(COLOURS).find((name) => COLOURS[name].every((part, c) => Math.abs(part - picture[i + c]) < 40));
    points.add(near ?? `${picture[i]},${picture[i + 1]},${picture[i + 2]}`);
  }
  return [...points].join('+');
}

test('a run of changes shows the old or the new picture and nothing else', async () => {
  await output.show(image('red'));
  const watch = watchMonitor(output.desktop), {pictures} = watch;
  const isSeen = (name) => until(() => pictures.length && nameOf(pictures.at(-1)) === name, `${name} on the monitor`);
  await isSeen('red');
  pictures.length = 0;
  const names = ['yellow', 'blue', 'magenta', 'cyan', 'white', 'red'];
  const spec = (name) => (['yellow', 'magenta', 'cyan'].includes(name) ? video(name) : image(name));
  for (let i = 0; i < 50; i++) {
    const name = names[i % names.length];
    const layered = {type: 'multi', items: [{render: spec(name), layout: {}}, {render: spec(name), layout: {zoom: 0.5}}]};
    await output.show(i % 5 === 4 ? layered : spec(name));
    await isSeen(name);
  }
  // The same films as another input: they have to be there when the old ones are hidden.
  const films = {type: 'multi', items: [{render: video('yellow'), layout: {}}, {render: video('yellow'), layout: {zoom: 0.5}}]};
  for (const cue of ['one', 'two', 'three', 'four']) {
    await output.show(films, {cue, settings: {transition: cue === 'one' ? 'Cut' : 'Merge', fadeMs: 200}});
    await sleep(300);
  }
  await watch.stop();

  const seen = pictures.map(nameOf).filter((name, i, all) => name !== all[i - 1]);
  assert.deepEqual(seen.filter((name) => !COLOURS[name]), [], `the monitor showed ${seen.join(' ')}`);
});

test('the newest description wins, whatever was still loading', async () => {
  await output.show(image('red'));
  await output.send(video('yellow'));
  await output.isShown(await output.send(image('red')));
  await sleep(1700);  // longer than new content may take
  assert.match(await key(), /red/);

  await output.send(video('yellow'));
  await output.send({type: 'browser', url: 'https://example.org'});
  await sleep(1700);
  assert.match(await key(), /red/);
  assert.equal(await output.program("document.querySelectorAll('video').length"), 0);
});

test('edits on air change the picture in place', async () => {
  await output.show(video('cyan', {volume: 40}));
  await output.program("window.before = document.querySelector('video'); before.currentTime = 3; 0");
  await output.show(video('cyan', {volume: 80, rate: 0.5, looped: false}), {layout: {zoom: 0.5, x: 0.5}, settings: {transition: 'Fade'}});
  const now = await output.program(`({same: document.querySelector('video') === before, volume: before.volume, rate: before.playbackRate,
    transform: before.style.transform, time: before.currentTime})`);
  assert.deepEqual([now.same, now.volume, now.rate], [true, 0.8, 0.5]);
  assert.match(now.transform, /translate\(25%, 0%\).*scale\(0.5/);
  assert.ok(now.time >= 3);

  // An ended video starts again when asked, not when its volume changes.
  await output.program('before.currentTime = before.duration; 0');
  await output.waitFor('before.ended');
  await output.show(video('cyan', {volume: 10, looped: false}));
  assert.ok(await output.program('before.ended'));
  await output.show(video('cyan', {volume: 10, looped: false, seek: 1, seekTo: 2}));
  await output.waitFor('!before.paused && !before.ended && before.currentTime >= 2 && before.currentTime < 7');
});

test('a film whose drive was away plays when it is asked for again', async () => {
  await withoutLimit(() => output.show(video('stick'), {layout: {sharpen: 1}}));
  await output.waitFor("document.querySelector('video').error");
  fs.copyFileSync(`${output.media}/yellow.mp4`, `${output.media}/stick.mp4`);
  await output.show(video('stick', {volume: 50}));
  await output.waitFor("document.querySelector('video').currentTime > 0.5");
});

test('a video with a start mark appears at its mark, as soon as it is there', async () => {
  await withoutLimit(async () => {
    for (const seekTo of [5, 0.5, 3, 1.01, 6, 2]) {
      await output.show(image('blue'));
      await output.show(video('magenta', {seek: 4, seekTo, looped: false}));
      assert.ok(await output.program(`document.querySelector('video').currentTime >= ${seekTo}`));
    }
  });
});

test('a film that was opened ahead is unseen until it is taken, and then not opened anew', async () => {
  await output.show(image('red'));
  const film = {...video('cyan'), playing: false, muted: true};
  await output.program(`openAhead(${JSON.stringify(film)}); ahead.whole.then(() => { window.opened = ahead.layer.querySelector('video'); }); 0`);
  await output.waitFor('window.opened');
  await output.show(image('blue'));  // what lies beneath the new picture goes, but not this
  await output.show(video('cyan', {muted: false, seek: 9, seekTo: 0}));
  await output.waitFor("current.layer.querySelector('video') === opened && opened.currentTime > 0.1 && !opened.muted");
  assert.deepEqual(await output.program('[ahead, current.layer.style.opacity]'), [null, '']);

  await output.program(`openAhead(${JSON.stringify({...film, path: video('yellow').path})}); openAhead({type: 'none'}); 0`);
  assert.equal(await output.program("document.querySelectorAll('.layer').length"), 1);
});

test('every transition ends with the new picture alone and no traces', async () => {
  const transitions = ['Fade', 'Wipe', 'Slide', 'Zoom', 'WipeDown', 'SlideUp', 'Fly', 'CrossZoom', 'Cube', 'Merge', 'Stinger'];
  const settings = {fadeMs: 120, stinger: `${output.media}/magenta.mp4`, stingerCutMs: 50};
  for (const [i, transition] of transitions.entries()) {
    await output.show(i % 2 ? image('red') : video('yellow'), {settings: {...settings, transition}});
    await output.waitFor("stage.querySelectorAll('.layer').length === 1");
    await output.waitFor("!stage.style.perspective && !/opacity|transform|clip|filter|transition/.test(current.layer.getAttribute('style'))");
  }
  await output.show(image('white'));  // without a stinger its videos go
  assert.equal(await output.program("document.querySelectorAll('video').length"), 0);
});

test('a transition lasts as long as is set', async () => {
  await output.show(image('red'));
  for (const [name, transition] of [['blue', 'Fade'], ['white', 'Slide']]) {
    await output.show(image(name), {settings: {transition, fadeMs: 60000}});
    await output.waitFor(`current.layer.getAnimations().some(({currentTime, effect}) =>
      currentTime > 1000 && effect.getTiming().duration === 60000)`);
  }
});

test('pictures that slide out one after the other stay joined', async () => {
  await output.show(image('red'));
  await output.program(`window.gaps = [];
    (function look() {
      const places = layers().filter((layer) => layer.style.transform).map((layer) => layer.getBoundingClientRect());
      if (places.length > 1) gaps.push(Math.max(...places.slice(1).map(({ x }, i) => places[i].right > 0 ? x - places[i].right : 0)));
      if (gaps) requestAnimationFrame(look);
    })(); 0`);
  for (const name of ['blue', 'white', 'red']) {
    await output.show(image(name), {settings: {transition: 'Slide', fadeMs: 1500}});
    await sleep(200);
  }
  await output.waitFor("stage.querySelectorAll('.layer').length === 1");
  const gaps = await output.program('const seen = gaps; gaps = null; seen');
  assert.ok(gaps.length > 0 && Math.max(...gaps) < 1, `${gaps.length} pictures, up to ${Math.max(...gaps)} points apart`);
});

test('a stinger brings up its picture, whatever transition still runs', async () => {
  const settings = {fadeMs: 300, stinger: `${output.media}/magenta.mp4`, stingerCutMs: 500};
  for (const before of ['Slide', 'Stinger']) {
    await output.show(image('white'), {settings});
    await output.show(image('red'), {settings: {...settings, transition: before}});
    await output.show(image('blue'), {settings: {...settings, transition: 'Stinger'}});
    await output.waitFor("current.layer.isConnected && stage.querySelectorAll('.layer').length === 1");
  }
  await output.show(image('white'));
});

test('a stinger without a picture that plays is told before it is taken', async () => {
  const stinger = `${output.media}/shop.mov`;
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', 'color=red:s=64x36:d=1', '-f', 'lavfi', '-i', 'sine=d=1',
                          '-c:v', 'prores_ks', '-c:a', 'aac', stinger]);
  await output.show(image('white'), {settings: {stinger}});
  await output.waitFor("calls.some(([name, {msg}]) => name === 'ui_log' && msg.endsWith('/shop.mov'))");
  await output.show(image('white'));
});

test('a stinger whose drive was away can be played once it is back', async () => {
  const settings = {stinger: `${output.media}/late.mp4`};
  await output.show(image('white'), {settings});
  await output.waitFor('stingers[0].error');
  fs.copyFileSync(`${output.media}/magenta.mp4`, settings.stinger);
  await output.show(image('white'), {settings});
  await output.waitFor('stingers[0].videoWidth');
  await output.show(image('white'));
});

test('Merge moves the shared picture from its old place', async () => {
  const layers = (behind, layout) => ({type: 'multi', items: [{render: image(behind), layout: {}}, {render: image('key'), layout}]});
  await output.show(layers('blue', {zoom: 0.5, x: -0.5, y: -0.5}));
  await output.send(layers('red', {zoom: 0.25, x: 0.5, y: 0.5}), {settings: {transition: 'Merge', fadeMs: 1500}});
  const place = "(({x, width}) => ({x, width}))(current.layer.querySelectorAll('img')[1].getBoundingClientRect())";
  const first = await output.waitFor(`current.layer.style.background === 'transparent' && ${place}`);
  assert.ok(first.width > 160 && first.width <= 320 && first.x < 400, JSON.stringify(first));
  await output.waitFor("current.layer.style.background === ''");
  const last = await output.program(place);
  assert.equal(last.width, 160);
  assert.equal(last.x, 400);
});

test('another input that shows the same film comes by its transition, and the film goes on', async () => {
  await output.show(video('cyan', {muted: false}), {cue: 'wide'});
  await output.program("window.before = document.querySelector('video'); before.currentTime = 3; 0");
  await output.waitFor('before.currentTime > 3.2');
  const close = {cue: 'close', layout: {zoom: 2}, settings: {transition: 'Fade', fadeMs: 60000}};
  await output.show(video('cyan', {muted: false}), close);
  await output.program("window.film = current.layer.querySelector('video'); 0");
  const [layers, transform, time] = await output.program(
    "[stage.querySelectorAll('.layer').length, before.style.transform, film.currentTime]");
  assert.deepEqual([layers, transform], [2, '']);
  assert.ok(time > 3, `it began at ${time} s`);
  await output.waitFor('!film.muted && !film.paused');
  await output.show(video('cyan', {muted: false}), {...close, layout: {zoom: 3}});  // an edit
  assert.match(await output.program("current.layer.querySelector('video') === film && film.style.transform"), /scale\(3/);
});

test('T-bar: an edit keeps it, its end needs no reload, cancel leaves Program alone', async () => {
  const tbar = (phase, more) => output.emit('program-0', 'tbar', {phase, ...more});
  await output.show(image('red'));
  await tbar('begin', {render: video('cyan', {muted: false}), pos: 0});
  await tbar('pos', {pos: 0.5});
  await output.waitFor("tbar?.layer.style.opacity === '0.5'");
  assert.ok(await output.program("tbar.layer.querySelector('video').muted"));
  await output.show(image('red'), {layout: {brightness: 0.9}});
  assert.equal(await output.program('tbar?.layer.style.opacity'), '0.5');
  await tbar('pos', {pos: 1});
  await output.waitFor("tbar.layer.style.opacity === '1'");
  await output.program("window.before = tbar.layer.querySelector('video'); 0");
  await output.show(video('cyan', {muted: false}));
  const same = "document.querySelector('video') === before && !before.muted && stage.querySelectorAll('.layer').length === 1";
  assert.ok(await output.program(same));

  const view = (page) => ({type: 'multi', items: [{render: image('white'), layout: {}}, {render: image(page), layout: {zoom: 0.5}}]});
  await output.show(view('red'), {cue: 'view'});
  await tbar('begin', {render: image('blue'), pos: 0});
  await tbar('pos', {pos: 0.5});
  await output.show(view('key'), {cue: 'view'});  // its page turns by itself
  assert.ok(await output.program('tbar'));
  await tbar('cancel');
  await output.waitFor("!tbar && stage.querySelectorAll('.layer').length === 1");
  assert.match(await key(), /key/);
});

test('the video on air is reported, not one over it or one that the T-bar shows', async () => {
  await output.show({type: 'multi', items: [{render: video('yellow'), layout: {}}, {render: video('cyan'), layout: {}}]});
  await output.emit('program-0', 'tbar', {phase: 'begin', render: video('magenta')});
  await output.waitFor('tbar.ready');
  await output.waitFor("calls.some(([name]) => name === 'video_stats')");
  await output.program('calls.length = 0');
  await output.emit('program-0', 'tbar', {phase: 'cancel', pos: 0});
  const own = "calls.filter(([name, args]) => name === 'video_stats' && !args.stats.above).slice(0, 2)";
  await output.waitFor(`${own}.length === 2`);
  const seen = await output.program(`${own}.map(([, {stats}]) => stats.src).join()`);
  assert.match(seen, /^[^,]*yellow[^,]*,[^,]*yellow[^,]*$/);
});

test('a page turned beside a film leaves the film alone', async () => {
  const view = (page) => ({type: 'multi', items: [{render: video('yellow'), layout: {}}, {render: image(page), layout: {zoom: 0.5}}]});
  await output.show(view('red'), {cue: 'view'});
  await output.program("window.before = document.querySelector('video'); before.currentTime = 3; 0");
  await output.show(view('blue'), {cue: 'view', settings: {transition: 'Fade', fadeMs: 100}});
  await output.waitFor("current.layer.querySelectorAll('img').length === 1 && current.layer.querySelector('img').src.includes('blue')");
  assert.ok(await output.program("document.querySelector('video') === before && before.currentTime >= 3 && !before.paused"));
  await output.show(view('blue'), {cue: 'twin'});  // another input with the same parts
  await output.show(view('red'), {cue: 'twin'});
  assert.ok(await output.program("document.querySelector('video') === before"));
  await output.show(view('blue'), {cue: 'another'});  // taken anew, it begins at its beginning
  assert.ok(await output.program("document.querySelector('video') !== before"));
});

test('a photo that is gone leaves the one before it on air', async () => {
  const beside = (name) => ({type: 'multi', items: [{render: image(name), layout: {}}, {render: image('white'), layout: {zoom: 0.5}}]});
  for (const view of [image, beside]) {
    await output.show(view('red'), {cue: 'album'});
    await output.show(view('gone'), {cue: 'album'});
    await output.waitFor("calls.splice(0).some(([name, {msg}]) => name === 'ui_log' && msg.endsWith('/gone.png'))");
    const seen = "[...current.layer.querySelectorAll('img')].filter((image) => image.offsetWidth).map(({src}) => src).join()";
    assert.match(await output.program(seen), /red/);
    await output.show(view('blue'), {cue: 'album'});
    await output.waitFor(`!/red|gone/.test(${seen}) && /blue/.test(${seen})`);
  }
  await output.show(image('gone'), {cue: 'another'});  // an input of its own: what was on air before must go
  assert.match(await key(), /gone/);
});

test('the film that a web page followed starts at its beginning', async () => {
  await output.show(video('cyan'));
  await output.program("document.querySelector('video').currentTime = 5; 0");
  await output.send({type: 'browser', url: 'https://example.org'});
  await output.show(video('cyan'));
  assert.ok(await output.program("document.querySelector('video').currentTime < 3"));
});

test('a slide show is left by a cut: the page beneath it is black', async () => {
  await output.show(image('red'));
  await output.send({type: 'native', hwnd: 1});
  await output.waitFor("current.key === 'black'", 5000);
  const settings = {transition: 'Fade', fadeMs: 60000};
  await output.show(image('blue'), {settings});
  assert.equal(await output.program("stage.querySelectorAll('.layer').length"), 1);
});

test('released outputs are silent and get their own muting back', async () => {
  await output.show({type: 'multi', items: [{render: video('yellow', {muted: false}), layout: {}}, {render: video('cyan'), layout: {}}]});
  const muted = "[...document.querySelectorAll('video')].map((video) => video.muted).join()";
  await output.emit('program-0', 'released', true);
  await output.waitFor(`${muted} === 'true,true'`);
  await output.emit('program-0', 'released', false);
  await output.waitFor(`${muted} === 'false,true'`);
});

test('picture effects work without a graphics card', async () => {
  // Points in the green, red and grey third.
  const points = () => output.program(`(() => {
    const canvas = document.querySelector('canvas.key');
    const copy = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d');
    copy.drawImage(canvas, 0, 0);
    return [1, 3, 5].map((sixth) => [...copy.getImageData(canvas.width * sixth / 6, canvas.height / 2, 1, 1).data]);
  })()`);
  await output.show(image('key'), {layout: {chroma: true}});
  let [green, red, grey] = await points();
  assert.equal(green[3], 0);
  assert.deepEqual(red, [255, 0, 0, 255]);
  assert.ok(grey[3] === 255 && Math.abs(grey[0] - 128) < 3 && Math.abs(grey[0] - grey[1]) < 3, String(grey));

  await output.show(image('red'));
  await output.show(image('key'), {layout: {luma: true, lumaThreshold: 0.4, lumaSoft: 0.05}});
  [green, red, grey] = await points();
  assert.deepEqual([green[3], red[3], grey[3]], [255, 0, 255]);

  await output.show(image('key'));
  assert.equal(await output.program("document.querySelectorAll('canvas').length"), 0);
});

test('the pages know every field of a layout that the program has', async () => {
  const call = (name, args) => output.zuno.evaluate('main', `invoke('${name}', ${JSON.stringify(args)})`);
  const added = async () => (await call('get_state', {})).show.show.cues.at(-1);
  await call('add_sources', {paths: [image('red').path]});
  await call('update_cue', {cue: {...await added(), layout: {}}});
  const rounded = (layout) => Object.fromEntries(Object.entries(layout).map(([name, value]) =>
    [name, typeof value === 'number' ? Math.fround(value) : value]));  // as the program keeps them
  assert.deepEqual(rounded(await output.program('ZunoKey.DEFAULTS')), (await added()).layout);
});

test('a delayed video shows frames of the right age', async () => {
  await output.show(video('yellow'), {layout: {delay: 700}});
  await output.waitFor("document.querySelector('canvas.key')?._shownAt");
  const age = "performance.now() - document.querySelector('canvas.key')._shownAt";
  assert.ok(await output.program(age) >= 700);
  await output.waitFor(`${age} < 1500`);
  await output.show(video('yellow'), {layout: {deinterlace: true}});
  assert.equal(await output.program("typeof document.querySelector('canvas.key')._shownAt"), 'undefined');
});

test("a video's sound goes through the cue's effects", async () => {
  const fx = {eqLow: 6, gate: true, gateDb: -60, comp: true, compRatio: 8, pan: 0.3, channels: 'mono'};
  await output.show(video('magenta', {fx}));
  await output.waitFor("document.querySelector('video')._fx");
  const chain = await output.program(`(({filters, compressor, gate, matrix}) =>
    [actx.state, !!filters[0], compressor.slope, gate.toFixed(3), matrix.join()])(document.querySelector('video')._fx.settings)`);
  assert.deepEqual(chain, ['running', true, 0.875, '0.001', '0.35,0.35,0.5,0.5']);
});

// Steady tones, two seconds long, run through the effects as fast as they can be: the level of both sides in dB at the end.
test('films sound as microphones do with the same effects, however many channels they have', async () => {
  const levels = (fx, channels, fader = 1) => output.program(`(async () => {
    const context = new OfflineAudioContext(2, 96000, 48000);
    await context.audioWorklet.addModule(URL.createObjectURL(new Blob(['(' + effectsProcessor + ')()'], {type: 'text/javascript'})));
    const buffer = context.createBuffer(${channels.length}, 96000, 48000);
    ${JSON.stringify(channels)}.forEach((level, channel) => {
      const samples = buffer.getChannelData(channel);
      for (let i = 0; i < samples.length; i++) samples[i] = level * Math.sin(i * 2 * Math.PI * 500 / 48000);
    });
    const source = new AudioBufferSourceNode(context, {buffer});
    source.connect(makeEffects(context, ${JSON.stringify(fx)}, ${fader})).connect(context.destination);
    source.start();
    const heard = await context.startRendering();
    return [0, 1].map((side) => Math.round(20 * Math.log10(Math.max(1e-5, ...heard.getChannelData(side).subarray(-9600)))));
  })()`);
  const speech = [0, 0, 0.5, 0, 0, 0]; // only the middle of 5.1
  assert.deepEqual(await levels({eqLow: 0.1}, [0.5]), [-6, -6]);
  assert.deepEqual(await levels({channels: 'right'}, [0.5]), [-6, -6]);
  assert.deepEqual(await levels({eqLow: 0.1}, speech), [-9, -9]);
  assert.deepEqual(await levels({comp: true, compDb: -26, compRatio: 4}, [0.5, 0.5]), [-20, -20]);
  assert.deepEqual(await levels({comp: true, compDb: -26, compRatio: 4}, [0.04, 0.04]), [-28, -28]);
  assert.deepEqual(await levels({pan: 0.5}, [0.5, 0.5]), [-12, -6]);
  // The gate hears the film, not what the fader leaves of it.
  assert.deepEqual(await levels({gate: true, gateDb: -30}, [0.1, 0.1], 0.1), [-40, -40]);
  assert.deepEqual(await levels({gate: true, gateDb: -10}, [0.1, 0.1]), [-100, -100]);
});

test('what a web page covers falls silent, at any depth', async () => {
  const film = {render: video('cyan', {muted: false}), layout: {}};
  await output.show({type: 'multi', items: [film, film]});
  await output.waitFor("[...document.querySelectorAll('.layer video')].filter((film) => !film.paused && !film.muted).length === 2");
  await output.send({type: 'browser', url: 'https://example.org'});
  await output.waitFor("[...document.querySelectorAll('.layer video')].every((film) => film.paused && film.muted)");
});

test('a film that follows another in a part stays silent under a web page that came meanwhile', async () => {
  const view = (name) => ({type: 'multi', items: [{render: image('red'), layout: {}}, {render: video(name, {muted: false}), layout: {zoom: 0.5}}]});
  await output.show(view('cyan'), {cue: 'view'});
  await output.send(view('yellow'), {cue: 'view'});
  await output.send({type: 'browser', url: 'https://example.org'});
  await output.waitFor("current.layer.querySelectorAll('video').length === 1 && document.querySelector('video').src.includes('yellow')");
  await sleep(200);
  assert.ok(await output.program("document.querySelector('video').paused"));
});

// The levels of all videos, by file, at each step of their faders until none is heard any more.
async function hear(work) {
  await output.program(`window.heard = []; window.listening = setInterval(() => heard.push(Object.fromEntries(
    [...document.querySelectorAll('video')].map((video) =>
      [video.src.match(/(\\w+).mp4/)[1], video.paused || video.muted ? 0 : video.volume]))), 10); 0`);
  await work();
  await output.waitFor('heard.length && !Object.values(heard.at(-1)).some(Boolean)');
  return output.program('clearInterval(listening); heard');
}

test('the sound of a film that leaves the air fades, with its picture or within a moment', async () => {
  for (const [transition, least] of [['Fade', 500], ['Cut', 60]]) {
    await output.show(video('cyan', {muted: false, volume: 50}));
    await output.waitFor("document.querySelector('video').currentTime > 0.2");
    const heard = await hear(() => output.send(image('red'), {settings: {transition, fadeMs: 800}}));
    const levels = heard.map(({cyan = 0}) => cyan), between = levels.filter((level) => level > 0 && level < 0.5);
    assert.ok(between.length * 10 > least * 0.6, `${transition}: ${levels}`);
    assert.ok(levels.every((level, i) => !i || levels[i - 1] - level < 0.25), `${transition}: ${levels}`);
  }
});

test('a video that got stuck and was renewed goes on as the one on air', async () => {
  await output.show(video('cyan', {volume: 40, muted: false}), {layout: {delay: 100}});
  await output.program("window.before = document.querySelector('video'); before.currentTime = 3; 0");
  const now = await output.program(`ZunoPicture.renew(before).then((video) =>
    [document.querySelector('video') === video, isLiveVideo(video), video.paused, video.volume, video.muted, video.currentTime >= 3])`);
  assert.deepEqual(now, [true, true, false, 0.4, false, true]);
  await output.program('window.renewed = performance.now(); 0');
  await output.waitFor("document.querySelector('canvas.key')._shownAt > renewed + 500");  // its effects go on, too
});
