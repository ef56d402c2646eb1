// Lets the program test itself (src/selftest) and reads its reports.
//
//   node tests/scenarios/run.mjs [--keep] [id ...]       no id: all
//   node tests/scenarios/run.mjs --samples [id ...]      only makes the files that they show
//
// Each scenario has a desktop, a working directory, a data directory and sound of its own. Its report must end with
// PASS: one without a verdict, or none at all, is a failure. Checks that this machine does not allow are named, and
// the exit code is 77 when there were any and nothing failed.
// The working directory of one that failed, and with --keep of each (reports, pictures, recordings, log), stays where
// the last line says.
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {startDesktop, startZuno} from '../e2e/zuno.mjs';

const here = path.dirname(fileURLToPath(import.meta.url));
const samples = path.resolve(here, '../../build/samples');
const film = 'video/v1080p30_h264.mp4', film60 = 'video/v1080p60_h264.mp4';

// What each scenario needs: `args` after its switch (sample files are found by their names), `samples` to be made,
// `limit` in seconds, `env` for the program; and where its report lies when it is no eval_<id>/REPORT.md.
const redGreen = 'selftest_red_green.png', disc = 'selftest_transparent.png', photo = 'heavy_photo.jpg';
const scenarios = {
  selftest: {option: '--selftest', folder: 'app_selftest', samples: [redGreen, photo, 'selftest_red_green.tiff', 'anim_test.pdf', 'ghi_chu.txt']},
  quit: {args: [redGreen]},
  ovl: {samples: [redGreen, disc]},
  ovllayers: {samples: [redGreen, photo, disc]},
  ofx: {},
  luma: {samples: [redGreen]},
  lut: {samples: [redGreen]},
  effects: {samples: [redGreen]},
  layout: {samples: [photo, redGreen, film]},
  ilayers: {samples: [film, redGreen]},
  video2: {samples: [redGreen, 'video/v360p30_h264.mp4']},
  play: {args: [film]},
  marks: {samples: [film, redGreen]},
  video: {args: [film, film60], limit: 300},
  vdelay: {samples: [film]},
  vfade: {args: [film, film60]},
  vconv: {args: ['video/v1080p30_hevc.mp4'], limit: 300},
  trans: {samples: [photo, redGreen, 'video/stinger.mp4', 'video/stinger2.mp4'], limit: 300},
  merge: {samples: [photo]},
  tbar: {samples: [redGreen, photo, disc]},
  stale: {samples: [photo, redGreen, film]},
  list: {samples: [photo, redGreen, disc]},
  multi: {samples: [photo, redGreen, film]},
  general: {samples: [photo, film, redGreen]},
  ui: {samples: [photo, 'anim_test.pdf', redGreen, film, 'heavy_60p.pdf', disc, film60, 'selftest_red_green.tiff'], env: {ZUNO_FAKE_CAM: '1'}},
  fsescape: {},
  hotplug: {},
  errpage: {samples: [redGreen]},
  clean: {},
  multiq: {samples: [photo]},
  hevc: {samples: [film]},
  mkv: {samples: [film]},
  mtrack: {samples: [photo]},
  vsrc: {samples: [redGreen]},
  netin: {limit: 200},
  'netin-hevc': {option: '--eval-netin', folder: 'eval_netin', env: {ZUNO_NETIN_HEVC: '1'}, limit: 240},
  rtmpin: {},
  cam: {args: ['fake_device_0'], env: {ZUNO_FAKE_CAM: '1'}},
  keys: {args: ['heavy_60p.pdf'], folder: 'eval_pdf', report: 'KEYS.md', limit: 400},
  pdf: {args: ['heavy_60p.pdf'], limit: 600},
  'bench-pdf': {option: '--bench-pdf', args: ['heavy_60p.pdf'], folder: 'eval_pdf', report: 'BENCH.md', limit: 400},
};

const isSample = (word) => /\.\w+$/.test(word);
const samplesOf = ({args = [], samples: others = []}) => [...args.filter(isSample), ...others];
function makeSamples(names) {
  if (names.length) execFileSync(path.join(here, '../samples/make-samples'), [samples, ...new Set(names)], {stdio: 'inherit'});
}

async function run(id) {
  const {option = `--eval-${id}`, args = [], limit = 150, env, folder: evidence = `eval_${id}`, report = 'REPORT.md'} = scenarios[id];
  makeSamples(samplesOf(scenarios[id]));
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), `zuno-${id}-`));
  fs.mkdirSync(path.join(folder, 'poc'));
  fs.symlinkSync(samples, path.join(folder, 'poc/samples'));
  const words = [option, ...args.map((word) => isSample(word) ? path.join(samples, word) : word)];

  let text = '', problem = '';
  const desktop = await startDesktop({sound: true});
  const zuno = await startZuno(desktop, {args: words, env, cwd: folder, data: path.join(folder, 'data'), ready: false});
  try {
    const code = await zuno.exitCode(limit * 1000);
    if (code !== 0) problem = `the program ended with ${code}`;
    if (fs.existsSync(path.join(folder, 'data/running.flag'))) problem = 'the next start would report an abnormal end';
    text = fs.readFileSync(path.join(folder, 'poc/evidence', evidence, report), 'utf8');
  } catch (error) {
    problem = error.message;
    if (process.argv.includes('--keep')) desktop.picture(path.join(folder, 'screen.png'));
  }
  await zuno.stop();
  await desktop.stop();
  const passed = !problem && /\nKet qua: PASS\n$/.test(text);
  const complaints = zuno.log().filter((line) => /\[ERROR\]| UI: /.test(line));
  if (problem) complaints.push(zuno.output);
  return {passed, text: [text.trim(), problem, ...(passed ? [] : complaints)].filter(Boolean).join('\n'), folder,
          skipped: text.split('\n').filter((line) => line.startsWith('- BO QUA: '))};
}

const words = process.argv.slice(2), keep = words.includes('--keep');
let ids = words.filter((word) => !word.startsWith('--'));
if (!ids.length) ids = Object.keys(scenarios);
if (words.includes('--samples')) {
  makeSamples(ids.flatMap((id) => samplesOf(scenarios[id])));
} else {
  let failed = 0, skips = 0;
  for (const id of ids) {
    const start = Date.now();
    const {passed, text, skipped, folder} = await run(id);
    console.log(`${text}\n\n${passed ? 'PASS' : 'FAIL'} ${id} (${((Date.now() - start) / 1000).toFixed(1)} s)` +
                (skipped.length ? `, ${skipped.length} check(s) skipped` : '') + (keep || !passed ? `  ${folder}` : '') + '\n');
    failed += !passed;
    skips += skipped.length;
    if (!keep && passed) fs.rmSync(folder, {recursive: true, force: true, maxRetries: 5});
  }
  process.exitCode = failed ? 1 : skips ? 77 : 0;
}
