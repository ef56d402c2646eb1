// Reads points of an X screen. Tests ask for colours again and again: a program started for each look costs more than
// what it looks at.
import net from 'node:net';

export class Screen {
  // display: the number of an X server on this machine that lets everybody of this user in.
  static async open(display) {
    const screen = new Screen(net.connect(`/tmp/.X11-unix/X${display}`));
    screen.socket.write(Buffer.from([0x6c, 0, 11, 0, 0, 0, 0, 0, 0, 0, 0, 0]));  // little endian, protocol 11.0, no key
    const head = await screen.read(8), rest = await screen.read(head.readUInt16LE(6) * 4);
    if (head[0] !== 1) throw new Error(`the X server refuses: ${rest}`);
    const vendor = rest.readUInt16LE(16), formats = rest[21];
    screen.root = rest.readUInt32LE(32 + Math.ceil(vendor / 4) * 4 + formats * 8);
    return screen;
  }
  constructor(socket) {
    Object.assign(this, {socket, bytes: Buffer.alloc(0), busy: Promise.resolve(), kinds: {}});
    socket.on('data', (bytes) => { this.bytes = Buffer.concat([this.bytes, bytes]); this.wake?.(); });
    socket.on('close', () => { this.closed = true; this.wake?.(); });
    socket.on('error', () => {});  // "close" follows
  }
  close() { this.socket.destroy(); }

  async read(length) {
    while (this.bytes.length < length) {
      if (this.closed) throw new Error('the X server has ended');
      await new Promise((resolve) => { this.wake = resolve; });
    }
    const part = this.bytes.subarray(0, length);
    this.bytes = this.bytes.subarray(length);
    return part;
  }

  // One request and its answer: a head of 32 bytes and what follows.
  ask(request, problem) {
    return this.busy = this.busy.catch(() => {}).then(async () => {
      request.writeUInt16LE(request.length / 4, 2);
      this.socket.write(request);
      let head;
      do head = await this.read(32); while (head[0] > 1);  // events that everybody gets
      if (head[0] !== 1) throw new Error(problem);
      return [head, await this.read(head.readUInt32LE(4) * 4)];
    });
  }

  // [red, green, blue], 0 to 255 each.
  pixel(x, y) { return this.pixels(x, y, 1).then(([one]) => one); }

  // So many side by side, of the same moment.
  async pixels(x, y, count) {
    const request = Buffer.alloc(20);  // GetImage of one row, in whole pixels, all planes
    request.set([73, 2]);
    request.writeUInt32LE(this.root, 4);
    request.writeInt16LE(x, 8);
    request.writeInt16LE(y, 10);
    request.writeUInt16LE(count, 12);
    request.writeUInt16LE(1, 14);
    request.writeUInt32LE(0xffffffff, 16);
    const [, bytes] = await this.ask(request, `no point at ${x}, ${y}`);
    return Array.from({length: count}, (_, i) => [bytes[4 * i + 2], bytes[4 * i + 1], bytes[4 * i]]);
  }

  async atomName(atom) {
    const request = Buffer.from([17, 0, 0, 0, 0, 0, 0, 0]);
    request.writeUInt32LE(atom, 4);
    const [head, bytes] = await this.ask(request, 'no such atom');
    return bytes.subarray(0, head.readUInt16LE(8)).toString();
  }

  // How many windows, pixmaps, cursors and the like a process has on the display, and the bytes of its pixmaps. Not what
  // watches other windows: a capture keeps that for each window it has ever seen.
  async resources(process) {
    const numbers = (...values) => { const bytes = Buffer.alloc(4 * values.length); values.forEach((value, i) => bytes.writeUInt32LE(value, 4 * i)); return bytes; };
    if (!this.extension) {
      const name = Buffer.from('X-Resource\0\0');
      const [head] = await this.ask(Buffer.concat([Buffer.from([98, 0, 0, 0, 10, 0, 0, 0]), name]), 'no such extension');
      this.extension = head[9];
    }
    const ask = (kind, ...values) => this.ask(Buffer.concat([Buffer.from([this.extension, kind, 0, 0]), numbers(...values)]), 'no resources');
    const [head, clients] = await ask(4, 1, 0, 2);  // the processes of all connections
    const found = {count: 0, bytes: 0};
    for (let at = 0, i = 0; i < head.readUInt32LE(8); ++i) {
      const client = clients.readUInt32LE(at), length = clients.readUInt32LE(at + 8);
      if (length >= 4 && clients.readUInt32LE(at + 12) === process) {
        const [, kinds] = await ask(2, client), [pixmaps] = await ask(3, client);
        for (let kind = 0; kind < kinds.length; kind += 8) {
          const name = this.kinds[kinds.readUInt32LE(kind)] ??= await this.atomName(kinds.readUInt32LE(kind));
          if (!['OTHER CLIENT', 'CompositeClientWindow', 'DamageExt'].includes(name)) found.count += kinds.readUInt32LE(kind + 4);
        }
        found.bytes += pixmaps.readUInt32LE(8);
      }
      at += 12 + length;
    }
    return found;
  }
}
