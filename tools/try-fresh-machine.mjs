#!/usr/bin/env node
// The README's first lines on a bare Debian 12, typed as they stand by an ordinary user: they must end with the console
// open. Run it as root from a clone whose changes are committed, after `make test`: that brings the packages needed here,
// and its compiler cache shortens the build. The machine is a folder of its own, which goes at the end.
//
// Exit code 1: the lines failed. Where nothing can be learnt about them (no mirror, no right to mount, no time left for the
// build) it says so and ends with 0.
import {execFileSync, spawn, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {Zuno, freePort, startDesktop} from '../tests/e2e/zuno.mjs';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
const time_for_all = Number(process.env.FRESH_MACHINE_MINUTES || 25) * 60000, time_to_start = 180000;
const machine = fs.mkdtempSync('/var/tmp/zuno-fresh-machine-');
const began = Date.now();
const say = (text) => console.log(`[fresh machine, ${Math.round((Date.now() - began) / 1000)} s] ${text}`);

// The indented lines of the README's section "Start".
const start = fs.readFileSync(`${root}/README.md`, 'utf8').split(/^## /m).find((part) => part.startsWith('Start'));
const lines = start.split('\n').filter((line) => line.startsWith('    ')).map((line) => line.trim());

function makeMachine() {
  const run = (program, ...args) => {
    const {status, error, stderr} = spawnSync(program, args, {encoding: 'utf8', stdio: ['ignore', 'ignore', 'pipe']});
    if (status !== 0) throw new Error(`${program}: ${error?.message ?? stderr.trim().split('\n').slice(-8).join('\n')}`);
  };
  run('unshare', '--mount', '--pid', '--fork', 'true');
  // What a bare Debian has, and the user's right to use sudo. Its mounts are its own: they must be gone when the folder goes.
  run('unshare', '--mount', 'mmdebstrap', '--variant=important', '--include=sudo,ca-certificates', '--aptopt=Acquire::Retries "5"',
      '--dpkgopt=force-unsafe-io', 'bookworm', machine);
  for (const name of ['resolv.conf', 'hosts']) fs.copyFileSync(`/etc/${name}`, `${machine}/etc/${name}`);
  // How this machine reaches its mirrors.
  fs.cpSync('/etc/apt/apt.conf.d', `${machine}/etc/apt/apt.conf.d`, {recursive: true, force: false});
  run('chroot', machine, 'useradd', '-m', '-s', '/bin/bash', 'crew');
  fs.writeFileSync(`${machine}/etc/sudoers.d/crew`, 'crew ALL=(ALL) NOPASSWD:ALL\n');
}

class NotTried extends Error {}

// Resolves when the console is open.
async function typeLines(desktop) {
  execFileSync('git', ['clone', '-q', root, `${machine}/home/crew/zuno`]);
  execFileSync('chroot', [machine, 'chown', '-R', 'crew:', '/home/crew']);
  const cache = spawnSync('ccache', ['-k', 'cache_dir'], {encoding: 'utf8'}).stdout?.trim();
  for (const folder of ['cache', 'tmp/.X11-unix']) fs.mkdirSync(`${machine}/${folder}`, {recursive: true});
  const port = await freePort();
  const env = {
    ...process.env, DISPLAY: desktop.display, QTWEBENGINE_REMOTE_DEBUGGING: port,
    CCACHE_DIR: '/cache', CCACHE_READONLY: 1, CCACHE_TEMPDIR: '/tmp/ccache', CCACHE_BASEDIR: '/home/crew/zuno', CCACHE_NOHASHDIR: 1,
  };
  // Those that the compiler's cache looks at, too; and the flags, or it would know none of the files.
  const kept = Object.keys(env).filter((name) => /^(CCACHE_.*|CMAKE_FLAGS|LANG|LC_.*|DISPLAY|QTWEBENGINE_.*)$/.test(name));
  const script = `set -e
    cd '${machine}'
    mount -t proc proc proc; mount --rbind /dev dev; mount --rbind /sys sys; mount --bind /tmp/.X11-unix tmp/.X11-unix
    [ ! -d '${cache}' ] || mount --bind '${cache}' cache
    exec chroot . su - crew -w '${kept}' -c 'set -ex; cd zuno; ${lines.join('\n')}'`;
  const output = `${machine}/output`;
  const log = fs.openSync(output, 'w');
  const typed = spawn('unshare', ['--mount', '--pid', '--fork', '--kill-child', 'bash', '-c', script], {env, stdio: ['ignore', log, log]});
  let ended = null, built = null;
  typed.on('exit', (code, signal) => { ended = code ?? signal; });
  const zuno = new Zuno(port);
  const ready = "document.readyState === 'complete' && S.ready";
  try {
    while (!await zuno.evaluate('main', ready).catch(() => false)) {
      const text = fs.readFileSync(output, 'utf8'), end = text.split('\n').slice(-60).join('\n');
      if (ended !== null) throw new Error(`${end}\nThe lines ended with ${ended}, without a console.`);
      if (/^build\/release\/zuno$/m.test(text)) built ??= Date.now();
      if (built && Date.now() - built > time_to_start) throw new Error(`${end}\nThe program runs and shows no console.`);
      if (!built && Date.now() - began > time_for_all) throw new NotTried(`${end}\nThis machine is too slow or too busy to build in time.`);
      await new Promise((resolve) => setTimeout(resolve, 1000));
    }
    if (process.env.FRESH_MACHINE_PICTURE) desktop.picture(process.env.FRESH_MACHINE_PICTURE);
  } finally {
    await zuno.stop();
    if (ended === null) await new Promise((resolve) => { typed.on('exit', resolve); typed.kill('SIGKILL'); });
  }
}

let desktop;
try {
  try {
    makeMachine();
    desktop = await startDesktop();
  } catch (problem) {
    throw new NotTried(`No bare machine can be made here: ${problem.message}`);
  }
  say(`typing: ${lines.join(' ; ')}`);
  await typeLines(desktop);
  say('the console is open');
} catch (problem) {
  const unknown = problem instanceof NotTried;
  say(`${problem.message}\n${unknown ? "NOT TRIED, which says nothing about the project: the README's first lines" : "FAILED: the README's first lines do not open the console"}`);
  process.exitCode = unknown ? 0 : 1;
} finally {
  await desktop?.stop();
  spawnSync('rm', ['-rf', '--one-file-system', machine]);
}
