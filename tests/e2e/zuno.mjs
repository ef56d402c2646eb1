// Starts the program on a private desktop (X server, window manager, compositor, sound server) and drives its
// pages. For tests:
//
//   import {startDesktop, startZuno} from './zuno.mjs';
//   const desktop = await startDesktop({sound: true});
//   const zuno = await startZuno(desktop, {args: ['--eval-ui'], data: 'folder', env: {ZUNO_UI_DIR: 'ui'}});
//   await zuno.evaluate('main', "invoke('get_language')");          // by window label; promises are awaited
//   await zuno.waitFor('program-0', 'document.images.length > 0');
//   fs.writeFileSync('main.png', await zuno.picture('main'));       // desktop.picture(file) takes the whole screen
//   await zuno.stop(); await desktop.stop();
//
// By hand:  node tests/e2e/zuno.mjs start [program arguments]       runs until Ctrl+C and says its port
//           node tests/e2e/zuno.mjs eval PORT main 'script'
//           node tests/e2e/zuno.mjs picture PORT main file.png
import {spawn, spawnSync, execFileSync} from 'node:child_process';
import fs from 'node:fs';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {Page, listTargets} from './devtools.mjs';
import {Screen} from './screen.mjs';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../..');
const sleep = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));

export async function until(test, what, milliseconds = 30000) {
  const end = Date.now() + milliseconds;
  for (;;) {
    const value = await test();
    if (value) return value;
    if (Date.now() > end) throw new Error(`${what}: not within ${milliseconds} ms`);
    await sleep(20);
  }
}

// A port that stays free until somebody opens it: the system hands out only higher ones by itself, and other tests leave it
// alone because its neighbour is taken until this process ends. Browsers refuse 10080.
export async function freePort() {
  const listen = (port) => new Promise((resolve) => {
    const server = net.createServer().once('error', () => resolve(null)).listen(port, '0.0.0.0', () => resolve(server));
  });
  for (;;) {
    const port = 11000 + 2 * Math.floor(Math.random() * 4500);
    const neighbour = await listen(port + 1), server = neighbour && await listen(port);
    if (server) {
      neighbour.unref();
      await new Promise((resolve) => server.close(resolve));
      return port;
    }
    neighbour?.close();
  }
}

// A program that has just been ended may have helpers that still write there.
export const removeFolder = (folder) => until(() => {
  try {
    fs.rmSync(folder, {recursive: true, force: true});
    return true;
  } catch {
    return false;
  }
}, `${folder} can be removed`);

// Whatever happens to a test, nothing that it started outlives it.
const started = new Set();
process.on('exit', () => { for (const child of started) if (!hasEnded(child)) child.kill('SIGKILL'); });
for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => process.listenerCount(signal) > 1 || process.exit(1));

const hasEnded = (child) => child.exitCode !== null || child.signalCode !== null;
async function end(child, signal = 'SIGTERM') {
  if (hasEnded(child)) return;
  child.kill(signal);
  await until(() => hasEnded(child), `${child.spawnfile} ends`, 3000).catch(() => child.kill('SIGKILL'));
  // On a busy machine its threads of low priority take a while to go, and until then its data directory is taken.
  await until(() => hasEnded(child), `${child.spawnfile} is gone`, 60000);
}

// size: the whole screen; monitors: [{name, x, y, w, h}] for xrandr, one for the whole screen when left out.
// display: a number to begin with; the first free one from there is taken. sound: true or 'pipewire'.
export async function startDesktop({size = '1920x1080', monitors = [], display = 200 + process.pid % 700,
                                    compositor = true, sound = false} = {}) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-desktop-'));
  const children = [];
  const pipeWire = sound === 'pipewire' || process.env.ZUNO_TEST_SOUND === 'pipewire' ||
    Boolean(spawnSync('pulseaudio', ['--version']).error);  // beside Debian's GNOME it can't be installed
  let screen;
  const env = {...process.env, XDG_RUNTIME_DIR: folder, QTWEBENGINE_DISABLE_SANDBOX: '1',
               DBUS_SESSION_BUS_ADDRESS: 'disabled:'};
  const start = (program, args) => {
    const child = spawn(program, args, {env, stdio: 'ignore'});
    children.push(child);
    started.add(child);
    return child;
  };
  const desktop = {
    env, folder, size,
    xrandr: (...args) => execFileSync('xrandr', args, {env, encoding: 'utf8'}),
    picture: (file) => execFileSync('import', ['-window', 'root', file], {env}),
    // The colour that is seen at a place of the screen, as [red, green, blue].
    pixel: (x, y) => screen.pixel(x, y),
    pixels: (x, y, count) => screen.pixels(x, y, count),
    resources: (process) => screen.resources(process),
    // A sound server with an output "speakers" and a microphone "mic" that hears what is played to the output "room".
    async startSound() {
      fs.rmSync(`${folder}/pulse`, {recursive: true, force: true});
      fs.writeFileSync(`${folder}/sound.pa`, [
        'load-module module-null-sink sink_name=speakers',
        'load-module module-null-sink sink_name=room norewinds=1',  // else it begins with two seconds of silence
        'load-module module-remap-source master=room.monitor source_name=mic source_properties=device.description=Microphone',
        'set-default-sink speakers', 'set-default-source mic', 'load-module module-native-protocol-unix', ''].join('\n'));
      if (pipeWire) return desktop.startPipeWire();
      desktop.soundServer = start('pulseaudio', ['--daemonize=no', '--exit-idle-time=-1', '-n', '-F', `${folder}/sound.pa`]);
      await until(() => fs.existsSync(`${folder}/pulse/native`), 'the sound server starts');
    },
    // The same with what newer desktops bring.
    async startPipeWire() {
      // Nothing of it outlives the session.
      const script = 'bus=$(pgrep -P $PPID dbus-daemon); pipewire & a=$!; sleep 1; wireplumber & b=$!; pipewire-pulse & c=$!; ' +
        'while kill -0 $PPID; do sleep 0.2; done; kill $a $b $c $bus';
      desktop.soundServer = start('dbus-run-session', ['sh', '-c', script]);
      const pactl = (...args) => spawnSync('pactl', args, {env, encoding: 'utf8'});
      await until(() => pactl('info').status === 0, 'the sound server starts');
      for (const line of fs.readFileSync(`${folder}/sound.pa`, 'utf8').split('\n')) {
        if (!line.includes('protocol')) pactl(...line.split(' '));
      }
    },
    async stopSound() {
      await end(desktop.soundServer, 'SIGKILL');
      if (pipeWire) await until(() => !fs.existsSync(`${folder}/pipewire-0`), 'the sound server ends');
    },
    async stop() {
      screen?.close();
      for (const child of children.reverse()) await end(child);
      await removeFolder(folder);
    },
  };
  try {
    for (let server; ; ++display) {
      if (fs.existsSync(`/tmp/.X11-unix/X${display}`) || fs.existsSync(`/tmp/.X${display}-lock`)) continue;
      server = start('Xvfb', [`:${display}`, '-screen', '0', `${size}x24`, '-noreset', '-nolisten', 'tcp']);
      // Another one that begins at the same moment may take the number first; the lock names whose it is.
      const lock = `/tmp/.X${display}-lock`;
      const isOurs = () => { try { return Number(fs.readFileSync(lock, 'utf8')) === server.pid; } catch { return false; } };
      const up = () => hasEnded(server) || (fs.existsSync(`/tmp/.X11-unix/X${display}`) && isOurs());
      await until(up, 'the X server starts');
      if (!hasEnded(server)) break;
    }
    env.DISPLAY = desktop.display = `:${display}`;
    screen = await until(() => Screen.open(display).catch(() => null), 'the X server answers');
    for (const {name, x, y, w, h} of monitors) {
      const output = monitors[0].name === name ? 'screen' : 'none';
      desktop.xrandr('--setmonitor', name, `${w}/${w}x${h}/${h}+${x}+${y}`, output);
    }
    start('openbox', []);
    const manager = () => execFileSync('xprop', ['-root', '_NET_SUPPORTING_WM_CHECK'], {env, encoding: 'utf8'});
    await until(() => manager().includes('#'), 'the window manager starts');
    if (compositor) start('picom', ['--backend', 'xrender', '--config', '/dev/null']);
    env.PULSE_SERVER = `unix:${folder}/pulse/native`;  // never the one of whoever runs the test
    if (sound) await desktop.startSound();
    return desktop;
  } catch (problem) {
    await desktop.stop();
    throw problem;
  }
}

// Resolves when the console shows its state. `data` is kept when you name it.
export async function startZuno(desktop, {args = [], data, env = {}, program = path.join(root, 'build/release/zuno'),
                                          cwd, ready = true} = {}) {
  const port = await freePort();
  const folder = data || fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-data-'));
  const child = spawn(program, args, {
    env: {...desktop.env, ZUNO_DATA_DIR: folder, QTWEBENGINE_REMOTE_DEBUGGING: String(port), ...env},
    cwd,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  started.add(child);
  const zuno = new Zuno(port, child, folder, !data);
  if (!ready) return zuno;
  try {
    await until(() => {
      if (hasEnded(child)) throw new Error(`the program ended: ${zuno.output}`);
      return zuno.page('main');
    }, 'the console opens', 30000);
    await zuno.waitFor('main', "document.readyState === 'complete' && window.S?.ready", 30000);
  } catch (problem) {
    await zuno.stop();
    throw problem;
  }
  return zuno;
}

export class Zuno {
  constructor(port, child = null, data = '', temporary = false) {
    Object.assign(this, {port, child, data, temporary, output: '', pages: new Map(), found: new Map()});
    child?.stdout.on('data', (text) => { this.output += text; });
    child?.stderr.on('data', (text) => { this.output += text; });
  }

  // The page in the window with this label; null when there is none yet. A page from elsewhere goes by its address.
  async page(label) {
    const known = this.found.get(label);
    if (known && !known.closed) return known;
    for (const target of await listTargets(this.port).catch(() => [])) {
      let page = this.pages.get(target.id);
      if (!page || page.closed) page = await Page.open(target).catch(() => null);
      if (!page) continue;
      this.pages.set(target.id, page);
      const named = "document.readyState !== 'loading' && (window.zunoPage ? zunoPage.label : location.href)";
      const name = await page.evaluate(named).catch(() => null);
      if (name !== label) continue;
      this.found.set(label, page);
      return page;
    }
    return null;
  }

  async evaluate(label, script) {
    const page = await this.page(label);
    if (!page) throw new Error(`there is no window ${label}`);
    return page.evaluate(script);
  }

  async waitFor(label, script, milliseconds = 30000) {
    const page = await until(() => this.page(label), `window ${label}`, milliseconds);
    return page.waitFor(script, milliseconds);
  }

  async picture(label) { return (await this.page(label)).picture(); }

  // Whole lines of the log files, oldest first.
  log() {
    const logs = path.join(this.data, 'logs');
    if (!fs.existsSync(logs)) return [];
    const lines = (name) => fs.readFileSync(path.join(logs, name), 'utf8').split('\n');
    return fs.readdirSync(logs).filter((name) => name.endsWith('.log')).sort().flatMap(lines).filter(Boolean);
  }
  waitForLog(text, milliseconds = 30000) {
    return until(() => this.log().find((line) => line.includes(text)), `"${text}" in the log`, milliseconds);
  }

  // The exit code once the program has ended by itself.
  async exitCode(milliseconds = 30000) {
    await until(() => hasEnded(this.child), 'the program ends', milliseconds);
    return this.child.exitCode;
  }

  async stop() {
    for (const page of this.pages.values()) page.close();
    if (this.child) await end(this.child, 'SIGKILL');
    if (this.temporary) await removeFolder(this.data);
  }
}

async function main([what, ...rest]) {
  if (what === 'start') {
    const desktop = await startDesktop({sound: true});
    const zuno = await startZuno(desktop, {args: rest, data: process.env.ZUNO_DATA_DIR});
    console.log(`display ${desktop.display}  port ${zuno.port}  data ${zuno.data}  pid ${zuno.child.pid}`);
    zuno.child.stderr.pipe(process.stderr);
    process.once('SIGINT', () => zuno.child.kill());
    process.once('SIGTERM', () => zuno.child.kill());
    await until(() => hasEnded(zuno.child), 'the program ends', 2 ** 50);
    await zuno.stop();
    return desktop.stop();
  }
  const zuno = new Zuno(+rest[0]);
  if (what === 'eval') console.log(JSON.stringify(await zuno.evaluate(rest[1], rest[2])));
  else if (what === 'picture') fs.writeFileSync(rest[2], await zuno.picture(rest[1]));
  else console.log('start [arguments] | eval PORT LABEL SCRIPT | picture PORT LABEL FILE');
  return zuno.stop();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await main(process.argv.slice(2));
