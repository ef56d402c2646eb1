// What the long show is judged by: the pictures on the screens and in the streams that arrive, the recordings, the log, and
// whether anything grows.
import {spawn} from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import {until} from '../e2e/zuno.mjs';
import {pause} from './floor.mjs';
import {colours, small, tidy} from './stage.mjs';

const screens = [1280, 1920], width = 640, height = 360;
const spot = [0.19, 0.17];  // here every input shows its colour, whatever small thing lies over it
const isNear = (seen, wanted, tolerance) => seen.every((part, i) => Math.abs(part - wanted[i]) <= tolerance);
const isBlack = (seen) => seen.every((part) => part < 14);

// What the engine says that the audience sees.
const question = `(window.onAir ??= (() => {
  const all = {};
  listen('engine', ({channels}) => channels?.forEach(({ch, program}) => {
    const names = all[ch] ??= [], name = program?.cue.displayName;
    if (names.at(-1)?.name !== name) names.push({at: Date.now(), name});
    if (names.length > 50) names.shift();
  }));
  return all;
})(), {
  cues: Object.fromEntries(S.show.cues.map((cue) => [cue.id, cue.displayName])),
  screens: S.outputs.map(({curtain, overlays, lost}, ch) => {
    const program = S.chans[ch]?.program;
    return {curtain, lost, overlays: overlays.map((item) => item?.cueId ?? null),
            name: program?.cue.displayName, item: program?.info.itemIndex,
            moves: Boolean(program?.info.inTransition), state: program?.info.state};
  })})`;

// The colours that may be seen there: none is black, null is anything.
function expected(state, ch, depth = 0) {
  const screen = state.screens[ch];
  if (screen.curtain !== 'None') return screen.curtain === 'Black' ? [] : null;
  const over = screen.overlays.map((id) => state.cues[id]).filter((name) => name && !small.includes(name));
  if (over.length) return over.every((name) => colours[name]) ? colours[over.at(-1)] : null;
  if (!screen.name) return [];
  if (screen.name === 'mix') return ch === 0 && !depth ? expected(state, 1, 1) : null;
  const all = colours[screen.name];
  return all && (all.length > 1 ? [all[screen.item - 1]].filter(Boolean) : all);
}

export class Judge {
  constructor(stage, floor, report, log, hands) {
    Object.assign(this, {stage, floor, report, log, hands, right: 0, arrived: 0, parts: 0, seconds: 0});
  }
  // A console that was just loaded anew does not know the screens yet.
  state() {
    return until(async () => {
      const state = await this.stage.main(question);
      return state.screens.length > 1 && state;
    }, 'the console knows its screens', 60000);
  }
  async screen(ch, [x, y] = spot) {
    const row = await this.stage.desktop.pixels(screens[ch] + Math.round(x * width) - 4, Math.round(y * height), 8);
    return [0, 1, 2].map((part) => Math.round(row.reduce((sum, pixel) => sum + pixel[part], 0) / row.length));
  }
  inTrouble(name) { return this.stage.trouble.has(name); }

  // Whether a picture becomes the one that the engine names; the operators' hands are off, but a film or a playlist may go on.
  async becomes(what, ch, look, tolerance, seconds) {
    let seen, wanted, state;
    const found = async () => {
      state = await this.state();
      seen = await look();
      const after = await this.state();
      wanted = expected(state, ch);
      if (JSON.stringify(after) !== JSON.stringify(state) || state.screens[ch].moves) return false;
      return !wanted || (seen && (wanted.length ? wanted.some((colour) => isNear(seen, colour, tolerance)) : isBlack(seen)));
    };
    const begun = Date.now();
    const isLate = () => Date.now() - begun > seconds * 1000 * (this.hands.isBusy(begun) ? 4 : 1);
    const outcome = await until(async () => await found() ? 'good' : isLate() && 'late', what, seconds * 5000).catch(() => 'late');
    if (outcome === 'good') return Boolean(wanted);
    const {name, item, curtain, state: session, overlays} = state.screens[ch];
    const over = overlays.map((id) => state.cues[id]).filter(Boolean), colour = wanted?.length ? wanted.join(' or ') : 'black';
    this.report.fail(`${what} shows ${seen}, the engine names ${name} ${item ?? ''} ${session} ${colour}` +
                     `${curtain === 'None' ? '' : ', ' + curtain}${over.length ? ', over it ' + over : ''}`, this.stage.desktop);
    return false;
  }

  async lookClosely() {
    await this.floor.alone(async () => {
      const {call, receivers} = this.stage;
      await call('playlist_cmd', {cmd: 'stop', index: null});
      for (const ch of [0, 1]) {
        if (this.inTrouble(screens[ch])) continue;
        this.right += await this.becomes(`screen ${ch + 1}`, ch, () => this.screen(ch), 40, 5);
        await call('command', {ch, cmd: 'Restore', transition: null});
      }
      for (const receiver of receivers) {
        if (this.inTrouble(receiver.name)) continue;
        this.arrived += await this.becomes(receiver.name, 0, () => receiver.colour(...spot), 50, 15);
      }
    });
  }

  // What was on air before may be dark where the others have their colour, and stays until the new picture is there.
  async wasDark(ch, hasCome) {
    const names = await this.stage.main(`(onAir[${ch}] ?? [])
      .filter(({at}, i, {length}) => at > Date.now() - 1500 || (${!hasCome} && i >= length - 2)).map(({name}) => name)`).catch(() => []);
    return names.some((name) => !colours[name]);
  }

  // BLACK may have been pressed and taken back between two looks.
  wasCovered() {
    const isRecent = (line) => Date.parse(line.slice(0, 23)) > Date.now() - 2000;
    return this.stage.zuno.log().slice(-200).some((line) => line.includes('Curtain: Black') && isRecent(line));
  }

  // Black after a picture, while the engine names one. How long the first one takes to come is seen by the close looks.
  async watchForBlack() {
    const lit = [false, false], came = [null, null];  // whether anything was seen; the input that was seen in its colour
    for (let looked = 0; !this.floor.over;) {
      await pause(100);
      const state = await this.state().catch(() => null);
      // On a busy machine something black may have been on air since the last look.
      const missed = Date.now() - looked > 500;
      looked = Date.now();
      for (const ch of [0, 1]) {
        const wanted = state?.screens[ch] && expected(state, ch);
        if (!wanted?.length || missed || this.inTrouble(screens[ch])) {
          lit[ch] = false;
          continue;
        }
        const seen = await Promise.all([spot, [0.5, 0.5], [0.19, 0.9]].map((place) => this.screen(ch, place)));
        if (!seen.every(isBlack)) lit[ch] = true;
        const {name} = state.screens[ch];
        if (wanted.some((colour) => isNear(seen[0], colour, 40))) came[ch] = name;
        else if (came[ch] !== name) came[ch] = null;
        if (!lit[ch] || !seen.every(isBlack)) continue;
        await pause(400);
        looked = Date.now();
        const after = (await this.state().catch(() => null))?.screens[ch];
        if (after?.curtain !== 'None' || after.name !== name) continue;
        if (this.inTrouble(screens[ch]) || this.wasCovered() || await this.wasDark(ch, came[ch] === name)) continue;
        if (name === 'mix' && await this.wasDark(1, false)) continue;  // it shows the other screen, a moment later
        const still = isBlack(await this.screen(ch));
        this.report.fail(`screen ${ch + 1} ${still ? 'is' : 'was'} black, the engine names ${after.name}`, this.stage.desktop);
        lit[ch] = false;
      }
    }
  }

  // Every part that is finished plays to its end, with sound; then it goes.
  async checkRecordings(last = false) {
    const folder = path.join(this.stage.folder, 'recordings');
    const {outputs} = last ? {outputs: []} : (await this.stage.call('cast_get')).status;
    const running = outputs.filter(({kind}) => kind === 'recording');
    if (!last && !running.some(({state}) => state === 'live')) this.report.fail(`recording: ${JSON.stringify(running)}`);
    const open = running.map(({path: file}) => file && path.basename(file));
    // The last bytes of a part reach the disk after the next one has begun.
    const isWhole = (file) => last || (!open.includes(file) && fs.statSync(path.join(folder, file)).mtimeMs < Date.now() - 5000);
    for (const name of fs.readdirSync(folder).filter(isWhole)) {
      const child = spawn('nice', ['ffmpeg', '-hide_banner', '-nostats', '-loglevel', 'level+info', '-i', path.join(folder, name),
                                   '-af', 'volumedetect', '-f', 'null', '-']);
      let text = '';
      child.stderr.on('data', (part) => { text += part; });
      await new Promise((resolve) => child.on('close', resolve));
      const [, hours, minutes, seconds] = text.match(/Duration: (\d+):(\d+):([\d.]+)/) ?? [];
      const length = hours * 3600 + minutes * 60 + +seconds, volume = parseFloat(text.match(/mean_volume: (\S+)/)?.[1]);
      const problems = text.split('\n').filter((line) => /\[(error|fatal)\]/.test(line));
      const played = text.match(/time=(\d+):(\d+):([\d.]+)/)?.slice(1).reduce((sum, part) => sum * 60 + +part, 0);
      if (!(length > 0) || !(volume > -60) || problems.length || played < length - 0.5) {
        this.report.fail(`recording ${name}: ${length} s, played ${played}, volume ${volume} dB ${problems.slice(0, 2).join(' ')}`);
      }
      ++this.parts;
      this.seconds += length || 0;
      fs.rmSync(path.join(folder, name));
    }
  }

  // Which parts of the console have more elements than at the beginning.
  crowded() {
    return Object.entries(this.crowds ?? {}).map(([id, count]) => [id, count - (this.firstCrowds[id] ?? 0)]).filter(([, more]) => more > 20)
      .sort((a, b) => b[1] - a[1]).slice(0, 6).map(([id, more]) => `#${id} +${more}`).join(', ');
  }

  // What the program holds while it always shows the same, and nothing else is open.
  async measure() {
    return this.floor.alone(async () => {
      const {zuno, call, main, replay, desktop} = this.stage, process = zuno.child.pid;
      await main(tidy);
      await call('playlist_cmd', {cmd: 'stop', index: null});
      const photo = await main(`S.show.cues.find((cue) => cue.displayName === 'photo').id`);
      for (const ch of [0, 1]) {
        await call('command', {ch, cmd: 'Restore', transition: null});
        await call('overlay_clear', {ch});
        await call('command', {ch, cmd: 'Take', transition: 'Cut', cueId: photo, index: null, position: null});
        await call('select_preview', {ch, id: photo, index: null});
      }
      for (const {id} of (await call('replay_get')).events) await replay('delete', {id});
      await pause(4000);
      // Pages that have little to do hardly ever do it themselves: the view of an input held 40 MB that nobody used.
      for (const label of ['inputview', 'overlay-0', 'overlay-1', 'program-0', 'program-1', 'main']) {
        await (await zuno.page(label))?.send('HeapProfiler.collectGarbage');
      }
      const page = await zuno.page('main');
      await page.send('Performance.enable');
      // The log fills up to its thousand lines.
      const logged = await main(`(() => {
        const walker = document.createTreeWalker(document.getElementById('logList'));
        let count = 0;
        while (walker.nextNode()) ++count;
        return count;
      })()`);
      const {metrics} = await page.send('Performance.getMetrics'), metric = (name) => metrics.find((one) => one.name === name).value;
      const size = (folder) => fs.readdirSync(folder, {withFileTypes: true}).reduce((sum, entry) => {
        if (entry.name === 'generated') return sum;  // colours that were added: a saved show may need them
        const file = path.join(folder, entry.name);
        return sum + (entry.isDirectory() ? size(file) : fs.statSync(file, {throwIfNoEntry: false})?.size ?? 0);
      }, 0);
      this.crowds = await main(`Object.fromEntries([...document.querySelectorAll('[id]')]
        .map((one) => [one.id, one.getElementsByTagName('*').length]))`);
      this.firstCrowds ??= this.crowds;
      const cache = path.join(zuno.data, 'cache'), display = await desktop.resources(process);
      return {
        threads: fs.readdirSync(`/proc/${process}/task`).length, 'open files': fs.readdirSync(`/proc/${process}/fd`).length,
        'X resources': display.count, 'pixmap MB': display.bytes / 2 ** 20, 'cache MB': (fs.existsSync(cache) ? size(cache) : 0) / 2 ** 20,
        'console heap MB': metric('JSHeapUsedSize') / 2 ** 20, 'console nodes': metric('Nodes') - logged,
        'console listeners': metric('JSEventListeners'),
      };
    });
  }
}
