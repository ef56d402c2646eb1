// A long show, run as operators run one: five of them at once, on two screens, with an input of every kind, a recording and two
// streams, while now and then something breaks. `make show MINUTES=10`; 600 when none is given.
//
//   node tests/show/show.mjs MINUTES [seed=N] [mishap=WORD] [folder=FOLDER]
//
// The same seed brings the same acts. Whoever closes the terminal ends nothing: the show runs on, and its report and verdict so
// far are written anew every minute, into build/show unless `folder` says otherwise. SIGTERM ends it early, with its report.
import {spawn} from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {Floor, pause} from './floor.mjs';
import {Judge} from './judge.mjs';
import {Hands, Log, Memory, ownMemory, pageMemory} from './machine.mjs';
import {startMishaps} from './mishaps.mjs';
import {startOperators} from './operators.mjs';
import {openStage} from './stage.mjs';

const here = fileURLToPath(import.meta.url), root = path.resolve(path.dirname(here), '../..');

// Whoever takes it by the display's own tools holds up everybody else on a busy machine.
function photograph({display, size, env}, file) {
  const words = ['-v', 'error', '-f', 'x11grab', '-video_size', size, '-i', display, '-frames:v', '1', '-y', file];
  spawn('ffmpeg', words, {env, stdio: 'ignore'});
}

class Report {
  constructor(folder, minutes, seed) {
    Object.assign(this, {folder, minutes, seed, start: Date.now(), notes: [], failures: [], pictures: 0, mishaps: [], rows: []});
    Object.assign(this, {acts: {}, refusals: {}, slow: [], slowest: 0, unexplained: {}});
  }
  now() { return ((Date.now() - this.start) / 60000).toFixed(1); }
  note(text) { this.notes.push(text); }
  fail(text, desktop) {
    const picture = desktop && this.pictures < 20 ? `failure-${++this.pictures}.png` : '';
    if (picture) photograph(desktop, path.join(this.folder, picture));
    this.failures.push(`${this.now()} min: ${text}${picture && ` (${picture})`}`);
  }
  refused(text) { this.refusals[text] = (this.refusals[text] ?? 0) + 1; }
  took(name, from, to) {
    this.slowest = Math.max(this.slowest, to - from);
    if (to - from > 2000) this.slow.push({name, from, to, minute: this.now()});
  }
  mishap(name, excuses) { this.mishaps.push({name, excuses, at: Date.now(), minute: this.now()}); }
  log(zuno) { fs.writeFileSync(path.join(this.folder, 'zuno.log'), zuno.log().join('\n')); }

  // A line that no mishap explains, without what differs each time.
  takeProblems(lines, wasBusy) {
    for (const line of lines) {
      // The office that looks at files works at a low priority, and is given up after 90 s; a web page is missed after 4 s.
      if (wasBusy && /failed: Version|does not answer yet/.test(line)) continue;
      if (this.mishaps.some(({excuses, at}) => Date.now() - at < 180000 && excuses.test(line))) continue;
      const text = line.replace(/^\S+ \S+ /, '').replace(/\d+/g, 'N').slice(0, 300);
      this.unexplained[text] = (this.unexplained[text] ?? 0) + 1;
      if (this.unexplained[text] === 1) this.fail(`log: ${line}`);
    }
  }
  // Threads, files and pictures come and go with what is shown, so that the lowest values tell what stays: those of the last
  // tenth may lie a tenth above those of the second.
  growth(memory) {
    const looks = Math.max(3, Math.round(this.minutes / 10)), lowest = (rows, name) => Math.min(...rows.map((row) => row[name]));
    const from = this.rows.findIndex(({minute}) => minute >= this.minutes / 10);
    if (from < 0 || this.rows.length - from < 2 * looks) return [];
    const counted = Object.keys(this.rows[0]).filter((name) => name !== 'minute').map((name) => {
      const before = lowest(this.rows.slice(from, from + looks), name), after = lowest(this.rows.slice(-looks), name);
      // From the first time that a guest is on a large screen on, that one keeps his last picture.
      const allowed = name === 'pixmap MB' ? 16 : name.includes('MB') ? 1 : 4;
      return {name, before, after, grows: after > before * 1.1 + allowed};
    });
    // The program has all that it needs once each mishap has come twice, after some 40 minutes: 303 MB after
    // 30 minutes, 326 after 50, 332 after 110. A short show only tells what each act leaves behind.
    const settled = Math.max(this.minutes / 10, Math.min(40, this.minutes / 3)), most = this.minutes < 60 ? 1.25 : 1.1;
    return [...counted, ...memory.own.growth('program', settled, most), ...memory.pages.growth('page', settled)];
  }

  write({judge, memory, over} = {}) {
    const number = (value) => Number.isInteger(value) ? String(value) : value.toFixed(1);
    const list = (title, lines) => lines.length ? [`\n## ${title}\n`, ...lines.map((line) => `- ${line}`)] : [];
    const judged = this.slow.filter((one) => !one.excused), growth = memory ? this.growth(memory) : [];
    const passed = !this.failures.length && !judged.length && !growth.some(({grows}) => grows);
    const refusals = Object.entries(this.refusals).sort((a, b) => b[1] - a[1]).slice(0, 40);
    const columns = Object.keys(this.rows[0] ?? {});
    const text = [
      `# The long show: ${this.now()} of ${this.minutes} minutes, seed ${this.seed}\n`,
      `- acts: ${Object.entries(this.acts).map(([name, count]) => `${name} ${count}`).join(', ')}`,
      judge && `- pictures that were the ones the engine names: ${judge.right} on the screens, ${judge.arrived} in the streams`,
      judge && `- recordings played to their end: ${judge.parts}, ${(judge.seconds / 60).toFixed(1)} minutes`,
      `- slowest function: ${this.slowest} ms; over 2 s: ${judged.length}` +
        `, and ${this.slow.length - judged.length} while the machine had no time`,
      judge?.crowded() && `- more elements in the console: ${judge.crowded()}`,
      ...this.notes.map((line) => `- ${line}`),
      ...list('Failures', this.failures),
      ...list('Slow functions', judged.map(({name, from, to, minute}) => `${minute} min: ${name} ${to - from} ms`)),
      ...list('Growth', growth.map(({name, before, after, grows}) =>
        `${name}: ${number(before)} to ${number(after)}${grows ? ' GROWS' : ''}`)),
      ...list('Mishaps', this.mishaps.map(({name, minute}) => `${minute} min: ${name}`)),
      ...list('Functions that refused', refusals.map(([line, count]) => `${count} x ${line}`)),
      columns.length ? `\n| ${columns.join(' | ')} |\n|${columns.map(() => '---').join('|')}|` : '',
      ...this.rows.map((row) => `| ${columns.map((name) => number(row[name])).join(' | ')} |`),
      `\nVerdict${over ? '' : ' so far'}: ${passed ? 'PASS' : 'FAIL'}\n`,
    ].filter(Boolean).join('\n');
    fs.writeFileSync(path.join(this.folder, 'report.new'), text);
    fs.renameSync(path.join(this.folder, 'report.new'), path.join(this.folder, 'REPORT.md'));
    return passed;
  }
}

async function run(minutes, {seed, folder, mishap}) {
  const report = new Report(folder, minutes, seed);
  report.write();
  const stage = await openStage(report), floor = new Floor();
  const log = new Log(stage.zuno), hands = new Hands(stage.zuno.child.pid), judge = new Judge(stage, floor, report, log, hands);
  let ended = false;
  process.on('SIGTERM', () => { ended = true; });
  report.start = Date.now();
  const end = report.start + minutes * 60000;
  const everybody = [startMishaps(stage, floor, seed, report, Math.max(35, minutes), mishap), judge.watchForBlack()];
  const operators = startOperators(stage, floor, seed, report, log, minutes > 30 ? 1500 : 700);

  const due = {};
  const isDue = (name, seconds) => (due[name] ?? 0) <= Date.now() && (due[name] = Date.now() + seconds * 1000);
  const attempt = (what, work) => work().catch((problem) => {
    if (!/Target crashed/.test(problem.message)) report.fail(`${what}: ${problem.message}`);  // the log tells of that
  });
  const memory = {own: new Memory(2, ownMemory), pages: new Memory(10, pageMemory)}, program = stage.zuno.child.pid;
  const sampling = setInterval(() => hands.sample(), 2000);  // also while the loop waits
  while (Date.now() < end && !ended) {
    if (stage.zuno.child.exitCode !== null || stage.zuno.child.signalCode !== null) {
      report.fail(`the program has ended: ${stage.zuno.child.exitCode ?? stage.zuno.child.signalCode}\n${stage.zuno.output.slice(-2000)}`);
      break;
    }
    if (isDue('memory', 5)) memory.own.sample([program]);
    if (minutes >= 120 && isDue('pages', 30)) memory.pages.sample(hands.pages());
    if (isDue('look', 12)) await attempt('a close look', () => judge.lookClosely());
    if (isDue('recordings', 30)) await attempt('the recordings', () => judge.checkRecordings());
    if (isDue('row', Math.max(50, minutes / 2))) await attempt('measuring', async () => {
      report.rows.push({minute: +report.now(), ...await judge.measure()});
    });
    if (isDue('report', 60)) {
      for (const one of report.slow) one.excused ??= hands.isBusy(one.from, one.to);
      report.takeProblems(log.takeProblems(), hands.isBusy(0));
      report.write({judge, memory});
    }
    await pause(200);
  }
  floor.over = true;
  clearInterval(sampling);
  await Promise.race([Promise.all([...everybody, operators.then((finished) => finished())]), pause(ended ? 3000 : 60000)]);
  if (stage.zuno.child.exitCode === null) {
    const elapsed = (Date.now() - stage.recordedSince) / 1000;
    await attempt('the end', async () => {
      await stage.call('cast_stream', {on: false});
      await stage.call('cast_record', {on: false});
      await judge.checkRecordings(true);
      if (judge.seconds < elapsed * 0.98 - 5) report.fail(`${judge.seconds.toFixed(0)} s were recorded in ${elapsed.toFixed(0)} s`);
    });
  }
  for (const one of report.slow) one.excused ??= hands.isBusy(one.from, one.to);
  report.takeProblems(log.takeProblems(), hands.isBusy(0));
  const passed = report.write({judge, memory, over: true});
  report.log(stage.zuno);
  await stage.close();
  return passed;
}

const words = process.argv.slice(2);
const value = (name, other) => words.find((word) => word.startsWith(name + '='))?.slice(name.length + 1) ?? other;
const minutes = Number(words.find((word) => /^[\d.]+$/.test(word)) ?? 600);
const options = {seed: Number(value('seed', Date.now() % 1000000)), mishap: value('mishap', ''),
                 folder: path.resolve(value('folder', path.join(root, 'build/show')))};
if (words.includes('here')) {
  const passed = await run(minutes, options).catch((problem) => {
    fs.appendFileSync(path.join(options.folder, 'REPORT.md'), `\n- the show could not go on: ${problem.stack}\n\nVerdict: FAIL\n`);
    return false;
  });
  process.exit(passed ? 0 : 1);
}

fs.rmSync(options.folder, {recursive: true, force: true});
fs.mkdirSync(options.folder, {recursive: true});
const output = fs.openSync(path.join(options.folder, 'output.txt'), 'a');
const show = spawn(process.execPath, [here, 'here', String(minutes), ...Object.entries(options).map((pair) => pair.join('='))],
                   {detached: true, stdio: ['ignore', output, output]});
const report = path.join(options.folder, 'REPORT.md');
console.log(`${minutes} minutes, seed ${options.seed}; process ${show.pid}, report ${report}`);
process.on('SIGINT', () => { console.log('It runs on.'); process.exit(130); });
process.on('SIGHUP', () => process.exit(129));
process.on('SIGTERM', () => show.kill('SIGTERM'));
show.on('exit', (code) => {
  console.log(fs.readFileSync(report, 'utf8'));
  process.exit(code ?? 1);
});
