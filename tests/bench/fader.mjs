// A fader that sends 1000 positions a second: when the last one is on the screen, and whether the console still draws.
//   node tests/bench/fader.mjs
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {startDesktop, startZuno} from '../e2e/zuno.mjs';

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-fader-bench-'));
for (const colour of ['navy', 'teal']) {
  execFileSync('convert', ['-size', '1920x1080', `xc:${colour}`, path.join(folder, `${colour}.png`)]);
}
const desktop = await startDesktop();
const zuno = await startZuno(desktop);
const page = (script) => zuno.evaluate('main', `(async () => { ${script} })()`);
try {
  await zuno.waitFor('main', 'S.ready && S.engine', 60000);
  await page(`await invoke('add_sources', { paths: [${JSON.stringify(folder)}] });`);
  await zuno.waitFor('main', 'S.show.cues.length === 2');
  await page(`await invoke('command', { ch: 0, cmd: 'Take', cueId: S.show.cues[0].id, transition: 'Cut' })`);
  await zuno.waitFor('main', 'S.engine.program');
  await page(`await invoke('select_preview', { ch: 0, id: S.show.cues[1].id, index: null })`);
  await zuno.waitFor('main', 'previewReady()');

  const draws = `let n = 0; const end = performance.now() + 3000;
    while (performance.now() < end) { await new Promise(requestAnimationFrame); n++; } return n / 3;`;
  console.log('pictures a second of the console at rest:     ', (await page(draws)).toFixed(1));
  // From another page, as the program sends them; both note the time of the last one.
  const last = zuno.evaluate('program-0', `(async () => {
    let arrived = null;
    listen('tbar', ({ pos }) => { if (pos === 0.77) arrived ??= Date.now(); });
    const began = performance.now();
    for (let i = 0; i < 3000; i++) {
      while (performance.now() - began < i) await new Promise(done => setTimeout(done, 1));
      emitTo('main', 'tbar-set', { pos: i === 2999 ? 77 : 10 + i % 60, until: Date.now() + 1000 });
    }
    const sent = Date.now();
    while (!arrived) await new Promise(done => setTimeout(done, 1));
    return [arrived - sent, sent - (Date.now() - performance.now()) - began];
  })()`);
  console.log('while the fader moves:                        ', (await page(draws)).toFixed(1));
  const [late, took] = await last;
  console.log(`3000 positions in ${took.toFixed(0)} ms; the last was there after ${late} ms`);
  console.log('load:', os.loadavg().map((value) => value.toFixed(1)).join(' '));
} finally {
  await zuno.stop();
  await desktop.stop();
  fs.rmSync(folder, {recursive: true});
}
