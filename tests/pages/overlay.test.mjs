// Overlays, pen and curtain: how they come, change and go.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import {after, before, test} from 'node:test';
import {startOutput} from './output.mjs';

let output, title;
before(async () => {
  output = await startOutput();
  title = `${output.media}/title.html`;
  fs.writeFileSync(title, `<body><p>one</p><script>
    addEventListener('message', ({data}) => {
      if (data.zunoTitle) document.querySelector('p').textContent = data.zunoTitle.text;
      parent.postMessage({heard: Object.keys(data)[0], text: document.querySelector('p').textContent}, '*');
    });
    parent.postMessage({zunoOutMs: 480}, '*');</script>`);
});
after(() => output?.stop());

const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
const overlay = (script) => output.zuno.evaluate('overlay-0', script);
const waitFor = (script) => output.zuno.waitFor('overlay-0', script);
const item = (kind, src, more) => ({cueId: '', name: '', kind, src, loop: true, muted: true, layout: null, volume: 100, ...more});
const setSlots = (...items) => output.emit('overlay-0', 'overlays', Array.from({length: 8}, (_, i) => items[i] ?? null));
const setEffect = (kind, ms) => output.zuno.evaluate('main', `invoke('overlay_fx_set', {fx: Array(8).fill({kind: '${kind}', ms: ${ms}})})`);
const picture = (name) => `${output.media}/${name}.png`;
const isOn = "slots[0].layer.classList.contains('on')";

test('an edited layout and volume reach an overlay on air without a reload', async () => {
  const video = (volume, layout) => item('video', `${output.media}/cyan.mp4`, {volume, muted: false, layout});
  await setSlots(video(100, {zoom: 0.5}));
  await waitFor(isOn);
  await overlay("window.before = document.querySelector('video'); 0");
  await setSlots(video(30, {zoom: 0.25, x: 0.5}));
  await waitFor("before.style.transform.includes('scale(0.25')");
  await waitFor('Math.abs(before.volume - 0.3) < 0.001');  // it fades there, so that nothing clicks
  assert.equal(await overlay("document.querySelector('video') === before"), true);
  await setSlots();
  await waitFor("!document.querySelector('video') && before.readyState === 0");
});

test('a film with a logo over it stands while its overlay is paused', async () => {
  const film = (paused) => item('multi', '', {paused, subs: [item('video', `${output.media}/cyan.mp4`), item('image', picture('red'))]});
  for (const paused of [false, true, false]) {
    await setSlots(film(paused));
    await waitFor(`${isOn} && document.querySelector('video').paused === ${paused}`);
  }
  await setSlots();
  await waitFor("slots[0].layer.children.length === 0");
});

test('an overlay comes and goes by the transition that is set, in its time', async () => {
  await overlay(`window.moved = [];
    slots[0].layer.addEventListener('transitionend', ({propertyName, elapsedTime}) => moved.push(propertyName + ' ' + elapsedTime)); 0`);
  for (const [kind, ...what] of [['fade', 'opacity'], ['slide', 'transform'], ['slideup', 'transform'], ['zoom', 'opacity', 'transform'],
                                 ['wipe', 'clip-path']]) {
    await setEffect(kind, 400);
    for (const items of [[item('image', picture('red'))], []]) {
      await setSlots(...items);
      await waitFor(`moved.length >= ${what.length}`);
      assert.deepEqual(await overlay('moved.splice(0).sort()'), what.map((property) => property + ' 0.4'), kind);
    }
    await waitFor('slots[0].layer.children.length === 0');
  }
});

test('clear, set, clear within the way out empties no newer content', async () => {
  await setEffect('fade', 400);
  await setSlots(item('image', picture('red')));
  await waitFor(isOn);
  await setSlots();
  await sleep(250);
  await setSlots(item('image', picture('blue')));
  await waitFor(`${isOn} && slots[0].layer.querySelector('img').src.includes('blue')`);
  await sleep(500);  // the first clearing would have emptied it by now
  assert.equal(await overlay("slots[0].layer.querySelectorAll('img').length"), 1);
  // The old picture stays until the next one is there.
  await overlay(`new MutationObserver(() => { window.least = Math.min(window.least ?? 9, slots[0].layer.querySelectorAll('img').length); })
    .observe(slots[0].layer, {childList: true, subtree: true}); 0`);
  await setSlots(item('image', picture('white')));
  await waitFor("slots[0].content?.box.querySelector('img').src.includes('white')");
  assert.equal(await overlay('least'), 1);
  await setSlots();
  await waitFor("slots[0].layer.children.length === 0");
});

test('a title takes new texts, hears the video time and plays its way out', async () => {
  await setEffect('cut', 0);
  await overlay(`window.heard = []; addEventListener('message', ({data}) => data.heard && heard.push([data.heard, data.text, ${isOn}])); 0`);
  await setSlots(item('web', title));
  // Its page has not loaded yet: it gets the newest text all the same, and begins with it.
  await output.emit('overlay-0', 'title-values', {src: title, values: {text: 'late'}});
  await waitFor(`${isOn} && slots[0].content.outMs === 480 && heard.at(-1)[0] === 'zunoBegin'`);
  assert.equal(await overlay('heard.at(-1)[1]'), 'late');
  await overlay('heard = []; 0');
  await output.emit('overlay-0', 'title-values', {src: title, values: {text: 'two'}});
  await output.emit('overlay-0', 'video-time', {pos: 1, dur: 8, playing: true});
  await waitFor('heard.length === 2');
  assert.deepEqual(await overlay('heard.map(([what, text]) => what + text)'), ['zunoTitletwo', 'zunoVideotwo']);
  await overlay('window.asked = performance.now(); 0');
  await setSlots();
  await waitFor('heard.length === 3');
  assert.ok(await overlay('heard[2][2]'), 'the layer stays while the title leaves');
  await waitFor('slots[0].layer.children.length === 0');
  assert.ok(await overlay('performance.now() - asked >= 480'));
});

test('pen strokes are drawn, counted, undone and cleared', async () => {
  const ink = (payload) => output.emit('overlay-0', 'ink', payload);
  const reported = (count) => waitFor(`calls.filter(([name]) => name === 'ink_report').at(-1)?.[1].strokes === ${count}`);
  const alphaAtMiddle = () => overlay("donePen.getImageData(doneCanvas.width / 2, doneCanvas.height / 2, 1, 1).data[3]");
  await ink({op: 'state', state: {on: true, tool: 'pen', color: '#00ff00', width: 10}});
  const pointer = async (...steps) => { for (const [kind, x] of steps) await ink({op: 'ptr', kind, x, y: 0.5}); };
  await pointer(['down', 0.2], ['move', 0.8]);
  await reported(1);  // so that it goes when the picture changes under a hand that still draws
  await ink({op: 'clear'});
  await reported(0);
  await pointer(['move', 0.2], ['up', 0.2], ['down', 0.2], ['move', 0.4], ['move', 0.8], ['up', 0.8]);
  await waitFor('strokes.length === 1');
  assert.equal(await alphaAtMiddle(), 255);
  await ink({op: 'undo'});
  await reported(0);
  assert.equal(await alphaAtMiddle(), 0);
  await ink({op: 'state', state: {tool: 'laser'}});
  await ink({op: 'ptr', kind: 'hover', x: 0.5, y: 0.5});
  await waitFor("pen.getImageData(inkCanvas.width / 2, inkCanvas.height / 2, 1, 1).data[3] > 0");
  await ink({op: 'ptr', kind: 'leave', x: 0.5, y: 0.5});
  await waitFor("pen.getImageData(inkCanvas.width / 2, inkCanvas.height / 2, 1, 1).data[3] === 0");
});

test('the curtain reports once its picture is there, and reloads a rewritten file', async () => {
  const curtain = (script) => output.zuno.evaluate('curtain-0', script);
  const raise = async (id, mode, image = null) => {
    await output.emit('curtain-0', 'curtain', {mode, image, id});
    await output.zuno.waitFor('curtain-0', `calls.some(([name, args]) => name === 'curtain_shown' && args.id === ${id})`);
  };
  const hold = picture('hold');
  const shown = "(({naturalWidth, hidden, src}) => [naturalWidth, hidden, src])(document.getElementById('img'))";
  fs.copyFileSync(picture('red'), hold);
  await raise(5001, 'Hold', hold);
  const [width, hidden, first] = await curtain(shown);
  assert.deepEqual([width, hidden], [1280, false]);
  fs.copyFileSync(picture('key'), hold);
  await raise(5002, 'Hold', hold);
  const [newWidth, , second] = await curtain(shown);
  assert.equal(newWidth, 900);
  assert.notEqual(first, second);
  await raise(5003, 'Black');
  assert.equal(await curtain("document.getElementById('img').hidden"), true);
});
