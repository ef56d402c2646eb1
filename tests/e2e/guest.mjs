// A guest of a video call: a browser with a made-up camera and microphone, at the link that the program gave out.
import {spawn} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {Page, listTargets} from './devtools.mjs';
import {freePort, until} from './zuno.mjs';

const arguments_ = ['--no-sandbox', '--no-first-run', '--disable-gpu', '--use-fake-device-for-media-stream',
                    '--use-fake-ui-for-media-stream', '--autoplay-policy=no-user-gesture-required', '--ignore-certificate-errors'];

// `query`: what is added to the link ("autojoin=1&mute=1"); `more`: further arguments of the browser.
export async function openGuest(desktop, link, {query = 'autojoin=1', more = [], env = {}} = {}) {
  const profile = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-guest-'));
  const port = await freePort();
  const browser = spawn('chromium', [...arguments_, `--user-data-dir=${profile}`, `--remote-debugging-port=${port}`, ...more,
                                     `${link}?${query}`], {env: {...desktop.env, ...env}, stdio: 'ignore', detached: true});
  // All its processes are one group. Each of them may write to the profile until it is gone.
  const signal = (name) => { try { return process.kill(-browser.pid, name); } catch { return false; } };
  process.on('exit', () => signal('SIGKILL'));
  const page = await until(async () => {
    const target = (await listTargets(port).catch(() => [])).find(({url}) => url.includes('/call/'));
    return target && Page.open(target).catch(() => null);
  }, 'the guest\'s browser opens');
  return {
    page, browser,
    says: () => page.evaluate("document.getElementById('stateTxt').textContent"),
    async close() {
      page.close();
      signal('SIGKILL');
      await until(() => !signal(0), 'the browser ends');
      fs.rmSync(profile, {recursive: true, force: true});
    },
  };
}
