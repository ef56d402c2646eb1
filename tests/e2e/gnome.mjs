// A desktop as startDesktop makes one (zuno.mjs), but GNOME on Wayland, without a screen and with the dialogs by which it asks
// its user what a program may see.
import {execFileSync, spawn, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {until} from './zuno.mjs';

const programs = ['gnome-shell', 'Xwayland', 'pipewire', 'wireplumber', 'dbus-daemon', 'gdbus'];
const services = ['xdg-desktop-portal', 'xdg-desktop-portal-gnome'].map((name) => `/usr/libexec/${name}`);

// What this machine lacks for it; empty when it can be started.
export function missingForGnome() {
  const missing = [...programs.filter((name) => spawnSync('which', [name]).status !== 0), ...services.filter((file) => !fs.existsSync(file))];
  // GNOME's compositor wants the system's bus and the session manager's folder.
  return [...missing, ...['/run/dbus/system_bus_socket', '/run/systemd'].filter((file) => !fs.existsSync(file))];
}

export async function startGnome(monitors = ['1920x1080', '1280x720']) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-gnome-')), children = [];
  const env = {...process.env, XDG_RUNTIME_DIR: folder, XDG_DATA_HOME: `${folder}/data`, XDG_CONFIG_HOME: `${folder}/config`,
               XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: 'GNOME', QTWEBENGINE_DISABLE_SANDBOX: '1',
               PULSE_SERVER: `unix:${folder}/none`, DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/bus`};
  delete env.DISPLAY;
  const start = (program, args = [], more = {}) => {
    const log = fs.openSync(`${folder}/${path.basename(program)}.log`, 'a');
    const child = spawn(program, args, {env: {...env, ...more}, stdio: ['ignore', log, log]});
    fs.closeSync(log);
    children.push(child);
    process.on('exit', () => child.kill('SIGKILL'));
    return child;
  };
  const gnome = {
    env, folder, start,
    // Runs a script in the compositor and answers its value.
    shell(script) {
      const args = ['call', '--session', '-d', 'org.gnome.Shell', '-o', '/org/gnome/Shell', '-m', 'org.gnome.Shell.Eval', script];
      const {stdout} = spawnSync('gdbus', args, {env, encoding: 'utf8'});
      const value = /^\(true, '(.*)'\)\s*$/s.exec(stdout)?.[1];
      return value ? JSON.parse(value.replaceAll("\\'", "'").replaceAll('\\\\', '\\')) : undefined;
    },
    // As slowly as a hand: what comes faster is lost.
    async click(x, y) {
      for (const action of [`absolute_motion(now, ${x}, ${y})`, 'button(now, 1, 1)', 'button(now, 1, 0)']) {
        gnome.shell(`const {Clutter, GLib} = imports.gi, now = GLib.get_monotonic_time();
          const seat = Clutter.get_default_backend().get_default_seat();
          global.hand ??= seat.create_virtual_device(Clutter.InputDeviceType.POINTER_DEVICE);
          global.hand.notify_${action}; 0`);
        await new Promise((resolve) => setTimeout(resolve, 200));
      }
    },
    // The place of the window with this title, once it is shown.
    window: (title) => gnome.shell(`const found = global.get_window_actors().map((actor) => actor.meta_window)
      .find((window) => window.title === ${JSON.stringify(title)}), place = found?.get_frame_rect();
      place?.width ? [place.x, place.y, place.width, place.height] : null`) ?? undefined,
    // A plain colour over a place of the desktop, as [red, green, blue].
    paint: (name, [x, y, width, height], colour) => gnome.shell(`const {St} = imports.gi;
      (global.painted ??= {})[${JSON.stringify(name)}]?.destroy();
      const area = new St.Widget({x: ${x}, y: ${y}, width: ${width}, height: ${height}, style: 'background-color: rgb(${colour})'});
      Main.uiGroup.add_child(area);
      global.painted[${JSON.stringify(name)}] = area; 0`),
    // Answers the desktop's question what may be seen: with the nth of the list, or with "Cancel".
    async share(nth) {
      let place, before;
      await until(async () => {  // and lies still
        before = String(place);
        await new Promise((resolve) => setTimeout(resolve, 500));
        return (place = gnome.window('Screen Share')) && String(place) === before;
      }, 'the desktop asks');
      const click = (x, y) => gnome.click(place[0] + x, place[1] + y);
      await click(250, 60);  // the first one only wakes it
      if (nth) await click(250, 124 + 54 * nth);
      await click(nth ? 455 : 47, 23);
      await until(() => !gnome.window('Screen Share'), 'the dialog closes');
    },
    // The whole desktop, as a PNG file.
    picture: (file) => gnome.shell(`const {Shell, Gio} = imports.gi;
      const file = Gio.File.new_for_path(${JSON.stringify(file)}).replace(null, false, 0, null);
      new Shell.Screenshot().screenshot(true, file, () => file.close(null)); 0`),
    async startPictures() {
      const socket = `${folder}/pipewire-0`;
      fs.rmSync(socket, {force: true});
      gnome.pictures = [start('pipewire')];
      await until(() => fs.existsSync(socket), 'PipeWire starts');
      gnome.pictures.push(start('wireplumber'));  // ends at once when it finds none
    },
    stopPictures() { for (const child of gnome.pictures) child.kill('SIGKILL'); },
    // Only the first so many monitors are connected.
    connect(count) {
      const display = (method, ...args) => execFileSync('gdbus', ['call', '--session', '-d', 'org.gnome.Mutter.DisplayConfig',
        '-o', '/org/gnome/Mutter/DisplayConfig', '-m', `org.gnome.Mutter.DisplayConfig.${method}`, ...args], {env, encoding: 'utf8'});
      const now = display('GetCurrentState'), modes = [...now.matchAll(/\('(Meta-\d+)'.*?\('([\dx]+@[\d.]+)'/g)];
      let x = 0;
      const places = modes.slice(0, count).map(([, monitor, mode], i) => {
        const place = `(${x}, 0, 1.0, uint32 0, ${i === 0}, [('${monitor}', '${mode}', @a{sv} {})])`;
        x += parseInt(mode);
        return place;
      });
      display('ApplyMonitorsConfig', /uint32 (\d+)/.exec(now)[1], '1', `[${places}]`, '{}');
    },
    async stop() {
      for (const child of children.reverse()) child.kill('SIGKILL');
      await until(() => children.every((child) => child.exitCode !== null || child.signalCode !== null), 'GNOME ends');
      fs.rmSync(folder, {recursive: true, force: true, maxRetries: 50});
    },
  };
  try {
    start('dbus-daemon', ['--session', '--nofork', `--address=${env.DBUS_SESSION_BUS_ADDRESS}`]);
    await until(() => fs.existsSync(`${folder}/bus`), 'the bus starts');
    await gnome.startPictures();
    start('gnome-shell', ['--headless', '--wayland', '--unsafe-mode', ...monitors.flatMap((size) => ['--virtual-monitor', size])]);
    await until(() => gnome.shell('Main.overview.hide(); Main.overview.visible') === false, 'GNOME starts', 60000);
    const display = /X11 display (:\d+)/.exec(fs.readFileSync(`${folder}/gnome-shell.log`, 'utf8'))[1];
    const key = fs.readdirSync(folder).find((name) => name.startsWith('.mutter-X'));
    Object.assign(env, {DISPLAY: display, XAUTHORITY: `${folder}/${key}`, WAYLAND_DISPLAY: 'wayland-0'});
    execFileSync('dbus-update-activation-environment', ['DISPLAY', 'XAUTHORITY', 'WAYLAND_DISPLAY'], {env});
    return gnome;
  } catch (problem) {
    console.error(fs.readFileSync(`${folder}/gnome-shell.log`, 'utf8').slice(-3000));
    await gnome.stop();
    throw problem;
  }
}
