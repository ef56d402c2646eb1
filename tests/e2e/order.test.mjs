// Whoever sends commands in a row, without waiting for an answer, gets them in that order. ROUNDS=1000 makes it a trial
// of some minutes, best on a busy machine.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno} from './zuno.mjs';

const rounds = Number(process.env.ROUNDS) || 12;
let desktop, zuno, folder;
const page = (script) => zuno.evaluate('main', `(async () => { ${script} })()`);
const cue = (name) => `S.show.cues.find((cue) => cue.displayName === '${name}')`;

// Runs the script once for each round in the console and counts the rounds that answered false.
const failures = (script) =>
  page(`
    const until = async (test, limit = 30000) => {
      for (const end = Date.now() + limit; Date.now() < end; await new Promise((done) => setTimeout(done, 5)))
        if (test()) return true;
      return false;
    };
    const send = (...calls) => Promise.all(calls.map(([name, args]) => invoke(name, { ch: 0, ...args })));
    let failed = 0;
    for (let round = 0; round < ${rounds}; round++) if (!await (async () => { ${script} })()) failed++;
    return failed;`);

before(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-order-'));
  const picture = (name, colour) =>
    execFileSync('convert', ['-size', '640x360', `xc:${colour}`, path.join(folder, `${name}.png`)]);
  ['navy', 'teal', 'olive', 'maroon'].forEach((colour, i) => picture(`picture${i}`, colour));
  execFileSync(new URL('../samples/make-samples', import.meta.url).pathname, [folder, 'anim_test.pdf']);
  fs.renameSync(path.join(folder, 'anim_test.pdf'), path.join(folder, 'first.pdf'));
  fs.copyFileSync(path.join(folder, 'first.pdf'), path.join(folder, 'second.pdf'));
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=320x180:d=5', path.join(folder, 'film.mp4')]);
  desktop = await startDesktop();
  zuno = await startZuno(desktop);
  await zuno.waitFor('main', 'S.ready && S.engine', 30000);
  await page(`await invoke('add_sources', { paths: [${JSON.stringify(folder)}] });
    await invoke('set_output', { ch: 0, settings: { ...S.outputs[0].settings, stillImage: ${cue('picture0')}.source } });`);
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(folder);
});

test('TAKE and then NEXT turns the page', async () => {
  const failed = await failures(`
    const deck = round % 2 ? ${cue('second')} : ${cue('first')};
    await send(['select_preview', { id: deck.id, index: 1 }]);
    await until(() => previewReady() && S.engine.preview.cue.id === deck.id, 30000);
    await new Promise((done) => setTimeout(done, 160)); // sooner, the engine takes the next press for a bounce
    await send(['command', { cmd: 'Take', transition: 'Cut' }], ['command', { cmd: 'NextStep' }]);
    return until(() => S.engine.program?.cue.id === deck.id && S.engine.program.info.itemIndex === 2);`);
  assert.equal(failed, 0);
});

test('of two selections the last one wins', async () => {
  const failed = await failures(`
    const seen = [];
    const end = listen('engine', (state) => seen.push(state.channels[0].preview?.cue.id));
    const [one, two, three] = [0, 1, 2].map((i) => S.show.cues.find((cue) => cue.displayName === 'picture' + (round + i) % 4).id);
    await send(['select_preview', { id: one }], ['select_preview', { id: two }]);
    await send(['select_preview', { id: three }]);
    await until(() => seen.at(-1) === three);
    end();
    return seen.at(-1) === three && seen.findLast((id) => id !== three) === two;`);
  assert.equal(failed, 0);
});

test('of two slider positions the last one is stored', async () => {
  const failed = await failures(`
    const film = ${cue('film')}.id, volume = (v) => ['video_ctl', { program: true, op: { op: 'volume', v }, cue: film }];
    await send(volume(round % 50), volume(50 + round % 50));
    return ${cue('film')}.volume === 50 + round % 50;`);
  assert.equal(failed, 0);
});

test('four overlays switched on at once are all on air', async () => {
  const shown = async (count) =>
    zuno.waitFor('overlay-0', `document.querySelectorAll('.layer img').length === ${count}`).then(() => true, () => false);
  const overlays = (ids) => page(`await Promise.all([0, 1, 2, 3].map((slot) => invoke('overlay_toggle',
    { ch: 0, slot, preview: false, cueId: ${ids} ? S.show.cues.find((cue) => cue.displayName === 'picture' + slot).id : null })))`);
  await overlays(true);
  await zuno.waitFor('overlay-0', `document.querySelectorAll('.layer img').length === 4`, 30000);
  let failed = 0;
  for (let round = 0; round < rounds; round++) {
    await overlays(false);
    if (!(await shown(0))) failed++;
    await overlays(true);
    if (!(await shown(4))) failed++;
  }
  await overlays(false);
  assert.equal(failed, 0);
});

test('STILL right after RESTORE shows the still', async () => {
  await page(`await invoke('command', { ch: 0, cmd: 'Still' })`);
  let failed = 0;
  for (let round = 0; round < rounds; round++) {
    await page(`const restored = invoke('command', { ch: 0, cmd: 'Restore' });
      await new Promise((done) => setTimeout(done, ${round % 6}));
      await Promise.all([restored, invoke('command', { ch: 0, cmd: 'Still' })]);`);
    if (await zuno.evaluate('curtain-0', `document.getElementById('img').hidden`)) failed++;
  }
  await page(`await invoke('command', { ch: 0, cmd: 'Restore' })`);
  assert.equal(failed, 0);
});

// Other pages stand in for the phone and the panel in somebody else's hands.
const others = (script) =>
  Promise.all(['curtain-0', 'program-0'].map((hand) => zuno.evaluate(hand, `(async () => { ${script} })()`)));

test('STILL and RESTORE by different hands leave the curtain that the console names', async () => {
  let failed = 0;
  for (let round = 0; round < rounds; round++) {
    await page(`await invoke('command', { ch: 0, cmd: 'Black' })`);
    await Promise.all([
      others(`await invoke('command', { ch: 0, cmd: 'Restore' })`),
      page(`await new Promise((done) => setTimeout(done, ${round % 6})); await invoke('command', { ch: 0, cmd: 'Still' })`),
    ]);
    const still = await page(`return (await invoke('get_state', {})).outputs[0].curtain === 'Still'`);
    const agrees = `document.getElementById('img').hidden === ${!still}`;
    if (!(await zuno.waitFor('curtain-0', agrees).then(() => true, () => false))) failed++;
    await page(`await invoke('command', { ch: 0, cmd: 'Restore' })`);
  }
  assert.equal(failed, 0);
});

test('edits of the old input by other hands never bring it back', async () => {
  let failed = 0;
  for (let round = 0; round < rounds; round++) {
    const next = `picture${(round + 1) % 4}`;
    const old = await page(`const next = ${cue(next)};
      await invoke('select_preview', { ch: 0, id: next.id, index: null });
      return ${cue(`picture${round % 4}`)};`);
    await Promise.all([
      others(`await Promise.all([1, 2, 3].map((i) =>
        invoke('update_cue', { cue: { ...${JSON.stringify(old)}, layout: { zoom: 1 + i / 10 } } })))`),
      page(`await new Promise((done) => setTimeout(done, ${round % 6})); await invoke('command', { ch: 0, cmd: 'TakeNow' })`),
    ]);
    await zuno.waitFor('main', `S.engine.program?.cue.displayName === '${next}'`);
    const shows = `[...document.images].every((image) => image.src.endsWith('/${next}.png')) && document.images.length > 0`;
    if (!(await zuno.waitFor('program-0', shows).then(() => true, () => false))) failed++;
  }
  assert.equal(failed, 0);
});

test('the second click on WIPE leaves nothing for the next page', async () => {
  await page(`await invoke('set_swap', { on: false }); await invoke('select_preview', { ch: 0, id: ${cue('first')}.id, index: 1 })`);
  await zuno.waitFor('main', `previewReady() && S.engine.preview.cue.displayName === 'first' && S.pending === 0`, 30000);
  // The layers of the Program page that wipe.
  await zuno.evaluate('program-0', `window.wiped = new Set(); new MutationObserver((changes) => {
    for (const { target } of changes) if (target.style.clipPath) wiped.add(target);
  }).observe(document.body, { subtree: true, attributes: true, attributeFilter: ['style'] }); 0`);
  const wipesAtPage = async (number) => {
    await zuno.waitFor('program-0', `document.images.length === 1 && document.images[0].src.includes('-p${number}-')`);
    return zuno.evaluate('program-0', 'wiped.size');
  };
  await page(`const button = document.querySelector('[data-effect=Wipe]');
    button.click();
    await new Promise((done) => setTimeout(done, 80));
    button.click();`);
  assert.equal(await wipesAtPage(1), 1);
  await page(`await invoke('command', { ch: 0, cmd: 'NextItem' })`);
  assert.equal(await wipesAtPage(2), 1);
  await page(`await invoke('set_swap', { on: true })`);
});

test('a drive that has gone away holds up nobody', async () => {
  const gone = path.join(folder, 'gone.png');
  execFileSync('mkfifo', [gone]); // whoever opens it for reading waits
  const state = await page(`
    await invoke('add_sources', { paths: [${JSON.stringify(gone)}] });
    window.answered = false;
    invoke('cue_source_info', { id: ${cue('gone')}.id }).catch(() => {}).finally(() => answered = true);
    await invoke('command', { ch: 0, cmd: 'NextStep' });
    await invoke('overlay_toggle', { ch: 0, slot: 1, preview: false, cueId: ${cue('picture1')}.id });
    return { answered };`);
  assert.equal(state.answered, false);
});
