// How long the program needs to show its console, what it costs while nothing happens, and how long it takes to end:
//   node tests/bench/start_and_idle.mjs [seconds of idling]
import fs from 'node:fs';
import {execFileSync} from 'node:child_process';
import {startDesktop, startZuno} from '../e2e/zuno.mjs';

// Processor seconds of a process and everything below it.
function used(root) {
  const list = execFileSync('ps', ['-eo', 'pid=,ppid=,rss='], {encoding: 'utf8'}).trim();
  const lines = list.split('\n').map((line) => line.trim().split(/\s+/).map(Number));
  const family = new Map([[root, 0]]);
  for (let grown = true; grown;) {
    grown = false;
    for (const [pid, parent, memory] of lines) {
      if (!family.has(parent) || family.has(pid)) continue;
      family.set(pid, memory);
      grown = true;
    }
  }
  let seconds = 0;
  for (const pid of family.keys()) {
    try {
      const fields = fs.readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1].split(' ');
      seconds += (+fields[11] + +fields[12]) / 100;
    } catch { /* ended meanwhile */ }
  }
  return {seconds, processes: family.size, megabytes: [...family.values()].reduce((a, b) => a + b) / 1024};
}

const desktop = await startDesktop();
try {
  for (let run = 1; run <= 3; ++run) {
    const start = Date.now();
    const zuno = await startZuno(desktop);
    const painted = await zuno.waitFor('main',
      "(() => { const [paint] = performance.getEntriesByType('paint');" +
      ' return paint && performance.timeOrigin + paint.startTime; })()');
    await new Promise((resolve) => setTimeout(resolve, 10000));  // until the windows that come later are there
    const seconds = +process.argv[2] || 10;
    const before = used(zuno.child.pid);
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    const after = used(zuno.child.pid);
    const end = Date.now();
    await zuno.evaluate('main', "invoke('quit_app')").catch(() => {});
    await zuno.exitCode();
    const load = ((after.seconds - before.seconds) / seconds * 100).toFixed(1);
    console.log(`run ${run}: console painted after ${Math.round(painted - start)} ms, idle ${load} % of a core in ` +
                `${after.processes} processes, ended within ${Date.now() - end} ms`);
    await zuno.stop();
  }
} finally {
  await desktop.stop();
}
