// Lets the program test itself (src/selftest) and reads its reports.
//
//   node tests/scenarios/run.mjs [--keep] [id ...]       no id: all
//   node tests/scenarios/run.mjs --steady FILE ...       those of FILE.scenarios.mjs that `make test` runs
//   node tests/scenarios/run.mjs --samples [id ...]      only makes the files that they show; no id: of all steady ones
//
// The scenarios run one after the other on one desktop; each has a start of the program, a working directory and a data
// directory of its own. Its report must end with PASS: one without a verdict, or none at all, is a failure. Checks that
// this machine does not allow are named, and the exit code is 77 when there were any and nothing failed.
// The working directory of one that failed, and with --keep of each (reports, pictures, recordings, log), stays where
// its line says.
//
// Each file of src/selftest/scenarios has a <name>.scenarios.mjs here. It exports its scenarios by their ids, `steady`
// those that also pass on a busy machine, `measuring` those that need a quiet one, and says what each needs:
//   args      the words after the switch; sample files (tests/samples) are found by their names
//   samples   more of these files, to be made before
//   limit     seconds that it may take
//   env       for the program; or gives it, from the run's folder
//   beside    starts what must run beside it, given its folder and the desktop; gives `args` and `end`, which ends that and says what is wrong
//   option, folder, report   where they are no --eval-<id> and eval_<id>/REPORT.md
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {startDesktop, startZuno} from '../e2e/zuno.mjs';

const here = path.dirname(fileURLToPath(import.meta.url));
const samples = path.resolve(here, '../../build/samples');

const ending = '.scenarios.mjs';
const scenarios = {};
for (const file of fs.readdirSync(here).filter((name) => name.endsWith(ending)).sort()) {
  const {steady = {}, measuring = {}} = await import(path.join(here, file));
  for (const [id, needs] of Object.entries({...steady, ...measuring})) {
    if (scenarios[id]) throw new Error(`${file}: there is a scenario ${id} already`);
    scenarios[id] = {...needs, file: path.basename(file, ending), steady: id in steady};
  }
}

const isSample = (word) => /\.\w+$/.test(word);
function makeSamples(ids) {
  const names = new Set(ids.flatMap((id) => [...(scenarios[id].args ?? []).filter(isSample), ...scenarios[id].samples ?? []]));
  if (!names.size) return;
  const make = ['-P', '4', '-n', '1', path.join(here, '../samples/make-samples'), samples];
  execFileSync('xargs', make, {input: [...names].join('\n'), stdio: ['pipe', 'inherit', 'inherit']});
}

async function run(id, desktop) {
  const {option = `--eval-${id}`, args = [], limit = 400, env, beside, folder: evidence = `eval_${id}`,
         report = 'REPORT.md'} = scenarios[id];
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), `zuno-${id}-`));
  fs.mkdirSync(path.join(folder, 'poc'));
  fs.symlinkSync(samples, path.join(folder, 'poc/samples'));
  const company = await beside?.(folder, desktop);
  const words = [option, ...args.map((word) => isSample(word) ? path.join(samples, word) : word), ...company?.args ?? []];

  let text = '', problem = '';
  const zuno = await startZuno(desktop, {args: words, env: typeof env === 'function' ? env(folder) : env, cwd: folder, data: path.join(folder, 'data'), ready: false});
  try {
    const code = await zuno.exitCode(limit * 1000);
    if (code !== 0) problem = `the program ended with ${code}`;
    if (fs.existsSync(path.join(folder, 'data/running.flag'))) problem = 'the next start would report an abnormal end';
    text = fs.readFileSync(path.join(folder, 'poc/evidence', evidence, report), 'utf8');
  } catch (error) {
    problem = error.message;
    desktop.picture(path.join(folder, 'screen.png'));
  }
  await zuno.stop();
  problem ||= company?.end() ?? '';
  const passed = !problem && /\nKet qua: PASS\n$/.test(text);
  const complaints = zuno.log().filter((line) => /\[ERROR\]| UI: /.test(line));
  if (problem) complaints.push(zuno.output);
  return {passed, text: [text.trim(), problem, ...(passed ? [] : complaints)].filter(Boolean).join('\n'), folder,
          skipped: text.split('\n').filter((line) => line.startsWith('- BO QUA: '))};
}

async function runAll(ids, keep) {
  makeSamples(ids);
  let desktop, failed = 0, skips = 0;
  for (const id of ids) {
    const start = Date.now();
    desktop ??= await startDesktop({sound: true});
    const {passed, text, skipped, folder} = await run(id, desktop);
    const seconds = ((Date.now() - start) / 1000).toFixed(1);
    if (keep || !passed) console.log(`\n${text}\n`);
    console.log(`${passed ? 'PASS' : 'FAIL'} ${id} (${seconds} s)${keep || !passed ? `  ${folder}` : ''}`);
    if (!keep) skipped.forEach((line) => console.log(line));
    failed += !passed;
    skips += skipped.length;
    if (!keep && passed) {
      try { fs.rmSync(folder, {recursive: true, force: true, maxRetries: 5}); } catch { /* someone still writes there */ }
    }
    // Whatever a failed one has left there is no matter of the next.
    if (!passed) desktop = await desktop.stop();
  }
  await desktop?.stop();
  return failed ? 1 : skips ? 77 : 0;
}

const words = process.argv.slice(2), asked = (option) => words.includes(option);
const names = words.filter((word) => !word.startsWith('--')), all = Object.keys(scenarios);
const steady = all.filter((id) => scenarios[id].steady);
const unknown = asked('--steady') ? [] : names.filter((id) => !scenarios[id]);
if (asked('--help')) {
  console.log(fs.readFileSync(fileURLToPath(import.meta.url), 'utf8').split(/^import/m)[0].replace(/^\/\/ ?/gm, ''));
} else if (unknown.length) {
  console.log(`no such scenario: ${unknown.join(', ')}\nthere are: ${all.join(', ')}`);
  process.exitCode = 2;
} else if (asked('--samples')) {
  makeSamples(names.length ? names : steady);
} else if (asked('--steady')) {
  process.exitCode = await runAll(steady.filter((id) => names.includes(scenarios[id].file)), asked('--keep'));
} else {
  process.exitCode = await runAll(names.length ? names : all, asked('--keep'));
}
