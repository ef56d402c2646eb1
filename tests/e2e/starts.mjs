// For tests that start the program again and again with the same data: a desktop for all of them, and a program that ends
// with each.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {after, afterEach, before} from 'node:test';
import {removeFolder, startDesktop, startZuno} from './zuno.mjs';

export function manyStarts(name) {
  const running = [];
  const starts = {
    desktop: null,
    data: fs.mkdtempSync(path.join(os.tmpdir(), `zuno-${name}-`)),
    // The flag that tells the next start how this one ended.
    flag: () => fs.existsSync(path.join(starts.data, 'running.flag')),
    async start(options) {
      const zuno = await startZuno(starts.desktop, {data: starts.data, ...options});
      running.push(zuno);
      return zuno;
    },
  };
  before(async () => { starts.desktop = await startDesktop(); });
  afterEach(async () => { while (running.length) await running.pop().stop(); });
  after(async () => {
    await starts.desktop?.stop();
    await removeFolder(starts.data);
  });
  return starts;
}
