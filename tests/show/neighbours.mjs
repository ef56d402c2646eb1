// The other programs of the long show: they send to ours and receive from it, break off and come back.
import {spawn} from 'node:child_process';
import fs from 'node:fs';
import net from 'node:net';
import path from 'node:path';

export class Neighbour {
  // `open` starts it, and gives what can be killed.
  constructor(open) { this.open = open; }
  async start() { this.child = await this.open(); }
  stop() { this.child?.kill('SIGKILL'); }
}

// What a receiver of a stream sees, five small pictures a second.
export class Receiver extends Neighbour {
  static width = 64;
  static height = 36;
  constructor(name, address, env) {
    const {width, height} = Receiver, size = width * height * 3;
    const small = ['-an', '-vf', `fps=5,scale=${width}:${height}:flags=area`, '-f', 'rawvideo', '-pix_fmt', 'rgb24', 'pipe:1'];
    super(() => {
      const words = ['-v', 'error', '-fflags', 'nobuffer', ...address, ...small];
      const child = spawn('ffmpeg', words, {env, stdio: ['ignore', 'pipe', 'ignore']});
      let rest = Buffer.alloc(0);
      child.stdout.on('data', (bytes) => {
        rest = Buffer.concat([rest, bytes]);
        const whole = Math.floor(rest.length / size);
        if (!whole) return;
        this.picture = rest.subarray((whole - 1) * size, whole * size);
        this.pictures += whole;
        rest = Buffer.from(rest.subarray(whole * size));
      });
      // A break of the stream ends it; whoever watches one opens it again.
      child.on('exit', () => setTimeout(() => { if (!this.away && this.child === child) this.start(); }, 500));
      return child;
    });
    Object.assign(this, {name, pictures: 0, away: false});
  }
  // At a place in parts of the picture's width and height.
  colour(x, y) {
    const at = (Math.floor(y * Receiver.height) * Receiver.width + Math.floor(x * Receiver.width)) * 3;
    return this.picture ? [...this.picture.subarray(at, at + 3)] : null;
  }
  leave() {
    this.away = true;
    this.stop();
  }
  async comeBack() {
    this.away = false;
    await this.start();
  }
}

// A plain picture as a source in the network, as the stand-in library of tests/devices carries it: a head and the pixels in
// NV12, 25 times a second.
export function sendNdi(folder, name, [red, green, blue]) {
  const [width, height] = [320, 180], luma = 0.183 * red + 0.614 * green + 0.062 * blue + 16;
  const chroma = [128 + (blue - 1.164 * (luma - 16)) / 2.112, 128 + (red - 1.164 * (luma - 16)) / 1.793].map(Math.round);
  const pixels = Buffer.concat([Buffer.alloc(width * height, Math.round(luma)), Buffer.alloc(width * height / 2, Buffer.from(chroma))]);
  const head = Buffer.alloc(56);
  head[0] = 1;
  [width, height, 25, 1].forEach((value, i) => head.writeInt32LE(value, 4 + 4 * i));
  head.writeBigUInt64LE(BigInt(pixels.length), 40);

  const links = new Set(), file = path.join(folder, `ndi.${name}`);
  fs.rmSync(file, {force: true});
  const server = net.createServer((link) => {
    links.add(link);
    link.on('error', () => {}).on('close', () => links.delete(link));
  }).listen(file);
  let count = 0n;
  const timer = setInterval(() => {
    head.writeBigInt64LE(BigInt(Date.now()) * 10000n, 32);
    head.writeBigInt64LE(++count, 48);
    for (const link of links) if (!link.writableNeedDrain) link.write(Buffer.concat([head, pixels]));
  }, 40);
  return {
    kill() {
      clearInterval(timer);
      server.close();
      for (const link of links) link.destroy();
      fs.rmSync(file, {force: true});
    },
  };
}
