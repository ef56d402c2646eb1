// The program as the machine sees it, for hours: its log, its memory, and whether there was time for it.
import fs from 'node:fs';
import path from 'node:path';

const read = (file) => { try { return fs.readFileSync(file, 'utf8'); } catch { return ''; } };  // a process may have ended

// What operators are told who ask for what cannot be.
const answers = /is not a video/;

// The lines of the program's log, read once each.
export class Log {
  constructor(zuno) { Object.assign(this, {folder: path.join(zuno.data, 'logs'), places: {}, counts: {}, problems: []}); }
  read() {
    for (const name of fs.existsSync(this.folder) ? fs.readdirSync(this.folder).filter((file) => file.endsWith('.log')) : []) {
      const file = path.join(this.folder, name), from = this.places[name] ?? 0, size = fs.statSync(file).size;
      if (size <= from) continue;
      const bytes = Buffer.alloc(size - from), handle = fs.openSync(file, 'r');
      fs.readSync(handle, bytes, 0, bytes.length, from);
      fs.closeSync(handle);
      const end = bytes.lastIndexOf(10) + 1;
      this.places[name] = from + end;
      for (const line of bytes.subarray(0, end).toString().split('\n')) {
        const script = line.match(/\[Round \d+\] finished/);
        if (script) this.counts[script[0]] = (this.counts[script[0]] ?? 0) + 1;
        if (/\[ERROR\]|\[WARN\] UI: /.test(line) && !answers.test(line)) this.problems.push(line);
      }
    }
  }
  seen(text) {
    this.read();
    return this.counts[text] ?? 0;
  }
  takeProblems() {
    this.read();
    return this.problems.splice(0);
  }
}

// Megabytes that a process has for itself.
const sum = (found) => [...found].reduce((total, [, kb]) => total + kb / 1024, 0);
export const ownMemory = (process) => sum(read(`/proc/${process}/smaps_rollup`).matchAll(/^Private_\w+:\s+(\d+)/gm));
// Pages keep pictures that they have drawn, up to 512 MB together, until somebody needs the room: that is no growth.
export const pageMemory = (process) => {
  const pictures = read(`/proc/${process}/smaps`).split(/^(?=[0-9a-f]+-)/m).filter((part) => part.includes('/.org.chromium.'));
  const kept = sum(pictures.join('').matchAll(/^Private_\w+:\s+(\d+)/gm));
  return ownMemory(process) - Math.min(kept, 512);
};

// The lowest that a process has held in each span of time: what it holds swings with what it shows.
export class Memory {
  constructor(minutes, held) { Object.assign(this, {minutes, held, start: Date.now(), lowest: new Map()}); }
  sample(processes) {
    const span = Math.floor((Date.now() - this.start) / 60000 / this.minutes);
    for (const process of processes) {
      // Numbers are used again, in a long show also for the same kind of process.
      const born = read(`/proc/${process}/stat`).split(') ').at(-1).split(' ')[19], id = `${process}, born ${born},`;
      const held = this.held(process);
      if (!held) continue;
      const spans = this.lowest.get(id) ?? [];
      spans[span] = Math.min(spans[span] ?? Infinity, held);
      this.lowest.set(id, spans);
    }
  }
  // Of each process, from the first whole span after its first `from` minutes to the last whole one: a page that has died has
  // a young successor. `most`: how many times as much it may hold then.
  growth(name, from, most = 1.1) {
    const last = Math.floor((Date.now() - this.start) / 60000 / this.minutes) - 1;
    return [...this.lowest].flatMap(([process, spans]) => {
      const first = spans.findIndex(Boolean) + Math.ceil(from / this.minutes), before = spans[first], after = spans[last];
      if (last <= first || !before || !after) return [];
      return {name: `${name} ${process} MB`, before, after, grows: after > before * most + 5};
    });
  }
}

// Whether the machine had time for the program: how long its threads ran, and how long they waited for a processor.
export class Hands {
  constructor(process) { Object.assign(this, {process, threads: new Map(), history: []}); }
  tasks(process) { try { return fs.readdirSync(`/proc/${process}/task`); } catch { return []; } }
  // The program and all that it has started.
  family() {
    const found = [String(this.process)];
    for (const process of found) {
      for (const thread of this.tasks(process)) found.push(...read(`/proc/${process}/task/${thread}/children`).split(' ').filter(Boolean));
    }
    return found;
  }
  pages() { return this.family().filter((process) => read(`/proc/${process}/cmdline`).includes('--type=renderer')); }
  sample() {
    let ran = 0, waited = 0;
    const threads = new Map();
    for (const process of this.family()) {
      for (const thread of this.tasks(process)) {
        const now = read(`/proc/${process}/task/${thread}/schedstat`).split(' ').map(Number);
        if (now.length < 3) continue;
        const before = this.threads.get(thread) ?? now;
        threads.set(thread, now);
        ran += now[0] - before[0];
        waited += now[1] - before[1];
      }
    }
    this.threads = threads;
    this.history.push({at: Date.now(), busy: waited > ran / 5});
    if (this.history.length > 60) this.history.shift();
  }
  isBusy(from = Date.now() - 5000, to = Date.now()) {
    return this.history.some(({at, busy}) => busy && at > from - 3000 && at < to + 3000);
  }
}
