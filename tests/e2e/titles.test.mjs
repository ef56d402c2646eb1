// Titles on air: the audience never sees an old name, whatever happens at once.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {freePort, removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, folder;
before(async () => {
  desktop = await startDesktop();
  zuno = await startZuno(desktop, {env: {ZUNO_REMOTE_BIND: '127.0.0.1'}});
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-titles-'));
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

const main = (script) => zuno.evaluate('main', script);
const run = (name, input, value) => main(`invoke('function_run', {function: '${name}', input: '${input}', value: '${value}'})`);
const add = (name, design) => main(`(() => { const title = {...ZunoTitle.DEFAULTS, ...${JSON.stringify(design)}};
  return invoke('title_save', {id: null, name: '${name}', cfg: title, html: ZunoTitle.html(title)}); })()`);
const toggle = (id, on) => main(`invoke('overlay_toggle', {ch: 0, slot: 0, preview: false, cueId: ${on ? `'${id}'` : null}})`);
const take = (id) => main(`invoke('command', {ch: 0, cmd: 'Take', transition: 'Cut', cueId: '${id}', index: null, position: null})`);

// The title's page on Program.
async function pageOf(id) {
  const address = 'file://' + await main(`(({source, pageVersion}) => source + '?v=' + pageVersion)(findCue('${id}'))`);
  zuno.found.delete(address);  // another window may show it by now
  return zuno.page(address);
}
const pageText = async (id) => (await pageOf(id))?.evaluate('document.body.innerText');

// The bar behind the name is as long as the name: whether it reaches the middle of the picture.
async function isLong() {
  const [x, y] = await zuno.evaluate('overlay-0', '[innerWidth * 0.45, innerHeight - innerWidth * 0.095].map(Math.round)');
  const pixel = execFileSync('convert', ['png:-', '-background', 'black', '-flatten', '-crop', `1x1+${x}+${y}`, '-depth', '8', 'rgb:-'],
                             {input: await zuno.picture('overlay-0')});
  return pixel[0] > 150;
}

test('a text that is set while the overlay comes on is the one that is seen', async () => {
  const id = await add('Lower', {title: 'A'}), long = 'A name as long as half the picture';
  const saved = (name) => zuno.waitFor('main', `findCue('${id}').title.title === '${name}'`);
  await toggle(id, true);
  await zuno.waitFor('overlay-0', "slots[0].layer.classList.contains('on')", 40000);
  await until(async () => !await isLong(), 'the short name');
  for (let round = 0; round < 8; round++) {
    await toggle(id, false);
    await zuno.waitFor('overlay-0', 'slots[0].layer.children.length === 0');
    await run('SetText', 'Lower', 'A');
    await saved('A');
    await toggle(id, true);
    await new Promise((resolve) => setTimeout(resolve, round * 15));
    await run('SetText', 'Lower', long);
    await until(isLong, `the long name in round ${round}`);
  }
  await toggle(id, false);
});

test('a title that left Program comes back with what was corrected meanwhile', async () => {
  const id = await add('Speaker', {title: 'Wrong name'}), other = await add('Other', {title: 'Other'});
  await take(id);
  await until(async () => (await pageText(id))?.includes('Wrong name'), 'the title on Program');
  await take(other);
  await zuno.waitFor('main', `S.engine.program?.cue.id === '${other}'`);
  await run('SetText', 'Speaker', 'Right name');
  await zuno.waitFor('main', `findCue('${id}').title.title === 'Right name'`);
  await take(id);
  await zuno.waitFor('main', `S.engine.program?.cue.id === '${id}'`);
  await until(async () => (await pageText(id))?.includes('Right name'), 'the corrected title on Program');
});

test('a title on air makes no new entrance when its show has been opened again', async () => {
  const id = await add('Kept', {title: 'Before'});
  await take(id);
  await until(async () => (await pageText(id))?.includes('Before'), 'the title on Program');
  const page = await pageOf(id);
  await page.evaluate('window.stays = true');
  const show = path.join(folder, 'kept.zushow');
  await main(`invoke('save_show', {path: ${JSON.stringify(show)}}).then(() => invoke('open_show', {path: ${JSON.stringify(show)}}))`);
  await zuno.waitFor('main', `!!findCue('${id}')?.pageVersion`);
  await run('SetText', 'Kept', 'After');
  await until(() => page.evaluate("window.stays && document.body.innerText.includes('After')"), 'the same page has the new text');
});

test('a text comes on air while the console is busy and while it loads; the caller is told the truth', async () => {
  const id = await add('Alone', {title: 'A'});
  await take(id);
  await until(async () => (await pageText(id))?.includes('A'), 'the title on Program');
  const page = await pageOf(id);
  const seen = (text) => until(() => page.evaluate(`document.body.innerText.includes('${text}')`), text, 30000);
  const {config} = await main("invoke('remote_get')"), [httpPort, tcpPort] = [await freePort(), await freePort()];
  await main(`invoke('remote_set', {config: ${JSON.stringify({...config, password: null, enabled: true, httpPort, tcpPort, oscPort: 0})}})`);
  const phone = async (name, value) => (await fetch(`http://127.0.0.1:${httpPort}/api/?` +
    new URLSearchParams({Function: name, Input: 'Alone', Value: value}))).ok;
  await until(() => phone('SetText', 'B').catch(() => false), 'the remote control');

  await main('setTimeout(() => { for (;;); }); 0');
  assert.ok(await phone('SetText', 'While busy'));
  await seen('While busy');
  assert.ok(!await phone('SetText', 'Nobody=x'));
  assert.ok(!await phone('SetFader', '100'), 'nobody answered');
  await (await zuno.page('main')).send('Runtime.terminateExecution');
  await zuno.waitFor('main', `findCue('${id}').title.title === 'While busy'`);

  await main('setTimeout(() => location.reload()); 0');
  assert.ok(await phone('SetText', 'While loading'));
  await seen('While loading');
  await zuno.waitFor('main', `S.ready && findCue('${id}').title.title === 'While loading'`);
});

test('ten scores within a moment are ten points', async () => {
  const id = await add('Score', {template: 'scoreboard'});
  await main("Promise.all(Array.from({length: 10}, () => invoke('function_run', {function: 'ScoreUp', input: 'Score', value: '2'})))");
  await zuno.waitFor('main', `findCue('${id}').title.score2 === '10'`);
  assert.match(fs.readFileSync(await main(`findCue('${id}').source`), 'utf8'), /data-f="score2">10</);
});

test('a title that is removed while its text is being saved does not come back', async () => {
  for (let round = 0; round < 12; round++) {
    const id = await add('Gone', {title: 'A'});
    await zuno.waitFor('main', `!!findCue('${id}')`);
    const changes = Promise.allSettled(['B', 'C'].map((text) => run('SetText', 'Gone', text)));
    await new Promise((resolve) => setTimeout(resolve, round));
    await main(`invoke('remove_cue', {id: '${id}'})`);
    await changes;
    // Titles are saved one after the other: once this one is there, the saves before it are through.
    const last = await add('Last', {title: 'A'});
    await zuno.waitFor('main', `!!findCue('${last}')`);
    assert.equal(await main(`S.show.cues.filter((cue) => cue.displayName === 'Gone').length`), 0, `round ${round}`);
    await main(`invoke('remove_cue', {id: '${last}'})`);
  }
});

test('a show brings its titles and their pictures along to another computer', async () => {
  const picture = `data:image/png;base64,${Buffer.alloc(30000, 7).toString('base64')}`;
  const id = await add('Logo', {template: 'custom', items: [{type: 'image', x: 1, y: 1, w: 9, h: 9, src: picture}]});
  assert.ok((await main('JSON.stringify(S.show)')).length < 30000, 'events carry no pictures');
  const show = path.join(folder, 'show.zushow');
  await main(`invoke('save_show', {path: ${JSON.stringify(show)}})`);
  assert.ok(fs.readFileSync(show, 'utf8').includes(picture));
  const names = await main('S.show.cues.map((cue) => cue.displayName)');
  await zuno.stop();

  zuno = await startZuno(desktop);
  await main(`invoke('open_show', {path: ${JSON.stringify(show)}})`);
  await zuno.waitFor('main', `S.show.cues.length === ${names.length} && S.show.cues.every((cue) => cue.pageVersion && cue.health === 'Ok')`, 20000);
  const page = fs.readFileSync(await main(`findCue('${id}').source`), 'utf8');
  assert.ok(page.includes(picture));
  await take(id);
  await zuno.waitFor('main', `S.engine.program?.cue.id === '${id}'`);
});
