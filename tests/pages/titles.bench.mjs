// How fast titles and the pen are:  node tests/pages/titles.bench.mjs
//
// A new text from the remote control until the title has drawn it, in the page and over Program; pictures a second of a
// ticker; a pen's point until it is drawn; and how long another call waits while an input is edited in a show whose ten
// titles hold a photo each, next to the same show without them.
import {execFileSync} from 'node:child_process';
import {startOutput} from './output.mjs';

const output = await startOutput(), {zuno, media} = output;
const main = (script) => zuno.evaluate('main', script);
const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
const figures = (all) => {
  const sorted = all.map(Math.round).sort((a, b) => a - b);
  return `${sorted[sorted.length >> 1]} ms (${sorted[0]} to ${sorted.at(-1)})`;
};
const add = (name, design) => main(`(() => { const title = {...ZunoTitle.DEFAULTS, ...${JSON.stringify(design)}};
  return invoke('title_save', {id: null, name: '${name}', cfg: title, html: ZunoTitle.html(title)}); })()`);
const take = (id) => main(`invoke('command', {ch: 0, cmd: 'Take', transition: 'Cut', cueId: '${id}', index: null, position: null})`);
const pageOf = async (id) => {
  const source = await main(`findCue('${id}').source + '?v=' + findCue('${id}').pageVersion`);
  await zuno.waitFor(`file://${source}`, "document.readyState === 'complete'");
  return `file://${source}`;
};

// --- a new text
const lower = await add('Lower', {});
await take(lower);
const page = await pageOf(lower);
await zuno.evaluate(page, `new MutationObserver(() => requestAnimationFrame(() => requestAnimationFrame(() => { window.drawn = Date.now(); })))
  .observe(document.body, {childList: true, subtree: true, characterData: true}); 0`);
await sleep(1500);
const texts = [];
for (let i = 0; i < 20; i++) {
  const begun = Date.now();
  await zuno.evaluate(page, 'window.drawn = 0');
  await main(`invoke('function_run', {function: 'SetText', input: 'Lower', value: 'Text ${i}'})`);
  await zuno.waitFor(page, 'drawn > 0');
  texts.push(await zuno.evaluate(page, 'drawn') - begun);
}
console.log(`SetText until it is drawn: ${figures(texts)}`);

// --- a ticker
const ticker = await add('Ticker', {template: 'ticker'});
await take(ticker);
const tickerPage = await pageOf(ticker);
await sleep(2000);
console.log('ticker: ' + await zuno.evaluate(tickerPage, `new Promise((done) => {
  let frames = 0; const begun = performance.now();
  (function count() { frames++; performance.now() - begun < 3000 ? requestAnimationFrame(count) : done((frames / 3).toFixed(0)); })(); })`) + ' pictures a second');

// --- the pen
await main("invoke('ink_set', {state: {on: true, width: 8}})");
await zuno.waitFor('overlay-0', 'ink.on');
await zuno.evaluate('overlay-0', `{ const draw = drawStroke; drawStroke = (...all) => { draw(...all); requestAnimationFrame(() => { window.drawn = Date.now(); }); }; } 0`);
const points = [];
await main("invoke('ink_ptr', {kind: 'down', x: 0.1, y: 0.5})");
for (let i = 0; i < 30; i++) {
  await zuno.evaluate('overlay-0', 'window.drawn = 0');
  const begun = await main(`(async () => { const begun = Date.now(); await invoke('ink_ptr', {kind: 'move', x: ${0.1 + i / 50}, y: 0.5}); return begun; })()`);
  await zuno.waitFor('overlay-0', 'drawn > 0');
  points.push(await zuno.evaluate('overlay-0', 'drawn') - begun);
}
console.log(`pen's point until it is drawn: ${figures(points)}`);
await main("invoke('ink_set', {state: {on: false}})");

// --- photos in titles
const longestWait = async () => {
  const waits = [];
  for (let i = 0; i < 12; i++) {
    waits.push(await main(`(async () => {
      const edit = invoke('update_cue', {cue: {...S.show.cues[0], displayName: 'Lower ${i}'}}), waits = [];
      let edited = false; edit.finally(() => { edited = true; });
      do { const begun = performance.now(); await invoke('get_language'); waits.push(performance.now() - begun); } while (!edited || waits.length < 30);
      return Math.max(...waits); })()`));
  }
  return figures(waits);
};
console.log(`longest wait during an edit, without photos: ${await longestWait()}`);
for (let i = 0; i < 10; i++) {
  const photo = `${media}/photo${i}.png`;
  execFileSync('convert', ['-seed', String(i), '-size', '980x980', 'xc:gray', '+noise', 'Random', photo]);
  const src = await main(`invoke('title_image', {path: ${JSON.stringify(photo)}})`);
  await add(`Photo ${i}`, {template: 'custom', items: [{type: 'image', x: 60, y: 10, w: 30, h: 40, src}]});
}
await sleep(3000);
console.log(`the same with ten photos of 2.9 MB in titles: ${await longestWait()}`);
await output.stop();
