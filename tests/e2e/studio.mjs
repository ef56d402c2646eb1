// A Zuno with two monitors on a desktop of its own, for tests with several that meet in one network: stand-ins for the
// makers' libraries carry what they send each other.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {startDesktop, startZuno, until} from './zuno.mjs';

export const standin = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../../build/release/standin');
export const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-studios-'));
export const env = {ZUNO_NDI_DLL: `${standin}/libndi.so.6`, ZUNO_OMT_DLL: `${standin}/libomt.so`, ZUNO_STANDIN_DIR: folder,
                    ZUNO_REMOTE_BIND: '127.0.0.1'};
const monitors = [{name: 'DESK', x: 0, y: 0, w: 1280, h: 720}, {name: 'BEAM', x: 1280, y: 0, w: 1280, h: 720}];

export class Studio {
  constructor(name) { this.data = path.join(folder, name); }
  async open() {
    this.desktop ??= await startDesktop({size: '2560x720', monitors, sound: true});
    this.zuno = await startZuno(this.desktop, {env, data: this.data});
  }
  async close() {
    await this.zuno?.stop();
    await this.desktop?.stop();
  }
  call(command, args = {}) { return this.zuno.evaluate('main', `invoke(${JSON.stringify(command)}, ${JSON.stringify(args)})`); }
  async set(settings) {
    const {outputs} = await this.call('get_state');
    await this.call('set_output', {ch: 0, settings: {...outputs[0].settings, monitor: 'BEAM', ...settings}});
  }
  async cue(name) { return (await this.call('get_state')).show.show.cues.find((cue) => cue.displayName === name).id; }
  async take(name) {
    await this.call('select_preview', {ch: 0, id: await this.cue(name), index: null});
    await this.call('command', {ch: 0, cmd: 'Take', transition: 'Cut'});
    await new Promise((resolve) => setTimeout(resolve, 160));  // sooner, the next press counts as a bouncing key
  }
  program() { return this.desktop.pixel(1900, 360); }
  shows([r, g, b], milliseconds = 30000) {
    return until(async () => {
      const seen = await this.program();
      return [r, g, b].every((value, i) => Math.abs(value - seen[i]) < 60);
    }, `${r} ${g} ${b} on Program`, milliseconds);
  }
  async says(name, words) {
    const id = await this.cue(name);
    let status;
    return until(async () => {
      status = (await this.call('cue_source_info', {id})).status;
      return status.endsWith(words);
    }, words).catch((error) => { throw new Error(`${error.message}: ${status}`); });
  }
}
