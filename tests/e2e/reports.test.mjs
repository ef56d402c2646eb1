// What the program leaves behind when something goes wrong.
import assert from 'node:assert/strict';
import {execFileSync, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import {test} from 'node:test';
import {manyStarts} from './starts.mjs';
import {until, Zuno} from './zuno.mjs';

const starts = manyStarts('reports'), {data, start, flag} = starts;

test('a crash leaves its place in the log, the stacks beside it, and a warning for the next start', async () => {
  const zuno = await start({args: ['--eval-crash'], ready: false});
  await until(() => zuno.child.signalCode, 'the crash', 120000);
  assert.equal(zuno.child.signalCode, 'SIGSEGV');
  assert.ok(flag());
  const reports = zuno.log().filter((line) => line.includes('CRASH'));
  assert.equal(reports.length, 1);
  const form = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} \[ERROR\] CRASH 0xC0000005 at zuno\+0x[0-9a-f]+ \(write 0x10\) in thread 'zuno-crash-test' \(id \d+\); dump: (.*\/logs\/crash-[-0-9.]+\.dmp)$/;
  const [, dump] = form.exec(reports[0]) || assert.fail(reports[0]);
  assert.equal(fs.readFileSync(dump).subarray(0, 4).toString('latin1'), '\x7fELF');
  const next = await start();
  assert.ok(next.log().some((line) => line.includes('The previous run ended abnormally')));
});

test('the stacks of a running program are written by another', async () => {
  const zuno = await start();
  const file = path.join(data, 'stacks.txt');
  const dump = (...words) => spawnSync(zuno.child.spawnfile, ['--stackdump', ...words], {cwd: data, encoding: 'utf8'});
  assert.equal(dump(`+${zuno.child.pid}`, file).status, 0);
  const stacks = fs.readFileSync(file, 'utf8');
  assert.match(stacks, new RegExp(`^Zuno pid ${zuno.child.pid}: \\d+ threads \\(first = UI thread\\)\n\n--- thread ${zuno.child.pid} 'zuno'\n  `));
  assert.match(stacks, /--- thread \d+ 'zuno-uiwatch'\n  .*clock_nanosleep/);
  assert.match(stacks, /zuno!zuno::run_osc_server\(.*\)\+0x[0-9a-f]+\n/);
  for (const [process, file] of [['abc'], ['999999999', 'other.txt'], []]) {  // nobody to look at
    assert.equal(dump(...[process, file].filter(Boolean)).status, 0);
    assert.equal(fs.readFileSync(path.join(data, file || 'zuno-stacks.txt'), 'utf8'), '');
  }
});

test('encoders that are opened at the same moment all deliver', async () => {
  const zuno = await start({args: ['--eval-enc-race'], ready: false, env: {ZUNO_RACE_ROUNDS: '2', ZUNO_RACE_THREADS: '3'}});
  await zuno.waitForLog('ENC RACE done (2 rounds, hevc false)', 120000);
  assert.ok(zuno.log().some((line) => line.endsWith('ENC RACE round 1: packets [45, 45, 45]')));
  assert.equal(await zuno.exitCode(), 0);
  assert.ok(flag());
});

test('another graphics mode is stored, and the program restarts under it', async () => {
  const zuno = await start({args: ['--eval-gpu', 'software'], ready: false});
  assert.equal(await zuno.exitCode(), 0);
  const next = new Zuno(zuno.port);
  const gpu = await until(() => next.evaluate('main', "invoke('get_gpu')").catch(() => null), 'the restarted console');
  assert.deepEqual([gpu.mode, gpu.runningMode, gpu.hwVideoDecode], ['software', 'software', true]);
  process.kill(+execFileSync('pgrep', ['-fo', `wait-pid ${zuno.child.pid}( |$)`], {encoding: 'utf8'}), 'SIGKILL');
  await next.stop();
});
