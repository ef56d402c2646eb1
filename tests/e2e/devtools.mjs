// A small client for the browser engine's remote debugging port.
import http from 'node:http';
import net from 'node:net';
import crypto from 'node:crypto';

function getJson(port, path) {
  return new Promise((resolve, reject) => {
    http.get({host: '127.0.0.1', port, path}, (answer) => {
      let text = '';
      answer.on('data', (part) => { text += part; });
      answer.on('error', reject);
      answer.on('end', () => { try { resolve(JSON.parse(text)); } catch (problem) { reject(problem); } });
    }).on('error', reject);
  });
}

export const listTargets = async (port) => (await getJson(port, '/json')).filter((target) => target.type === 'page');

// The few parts of the WebSocket protocol that DevTools needs: text frames, answered pings.
class Socket {
  constructor(address) {
    const {hostname, port, pathname} = new URL(address);
    this.buffer = Buffer.alloc(0);
    this.parts = [];
    this.onmessage = () => {};
    this.onclose = () => {};
    this.stream = net.connect(+port, hostname === 'localhost' ? '127.0.0.1' : hostname);
    this.stream.on('close', () => this.onclose());
    this.opened = new Promise((resolve, reject) => {
      this.stream.on('error', reject);
      this.stream.on('close', () => reject(new Error('the page is gone')));
      this.stream.once('connect', () => this.stream.write(
        `GET ${pathname} HTTP/1.1\r\nHost: ${hostname}:${port}\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n` +
        `Sec-WebSocket-Key: ${crypto.randomBytes(16).toString('base64')}\r\nSec-WebSocket-Version: 13\r\n\r\n`));
      let head = '';
      const greet = (data) => {
        head += data.toString('latin1');
        const end = head.indexOf('\r\n\r\n');
        if (end < 0) return;
        this.stream.off('data', greet);
        if (!head.startsWith('HTTP/1.1 101')) return reject(new Error(head.split('\r\n')[0]));
        this.stream.on('data', (part) => this.read(part));
        this.read(Buffer.from(head.slice(end + 4), 'latin1'));
        resolve();
      };
      this.stream.on('data', greet);
    });
  }

  read(data) {
    this.buffer = Buffer.concat([this.buffer, data]);
    for (;;) {
      if (this.buffer.length < 2) return;
      let start = 2, length = this.buffer[1] & 127;
      if (length > 125) {
        start = length === 126 ? 4 : 10;
        if (this.buffer.length < start) return;
        length = start === 4 ? this.buffer.readUInt16BE(2) : Number(this.buffer.readBigUInt64BE(2));
      }
      if (this.buffer.length < start + length) return;
      const [final, kind] = [this.buffer[0] & 128, this.buffer[0] & 15];
      const content = this.buffer.subarray(start, start + length);
      this.buffer = this.buffer.subarray(start + length);
      if (kind === 9) this.send(content, 10);
      else if (kind < 3) {
        this.parts.push(content);
        if (final) { this.onmessage(Buffer.concat(this.parts).toString()); this.parts = []; }
      }
    }
  }

  send(content, kind = 1) {
    const data = Buffer.from(content), mask = crypto.randomBytes(4);
    const size = data.length < 126 ? Buffer.from([data.length | 128])
      : data.length < 65536 ? Buffer.from([254, data.length >> 8, data.length & 255])
      : Buffer.concat([Buffer.from([255]), Buffer.from(BigInt(data.length).toString(16).padStart(16, '0'), 'hex')]);
    const masked = Buffer.from(data.map((byte, i) => byte ^ mask[i & 3]));
    this.stream.write(Buffer.concat([Buffer.from([128 | kind]), size, mask, masked]));
  }

  close() { this.stream.destroy(); }
}

// One page of the running program.
export class Page {
  static async open(target) {
    const page = new Page();
    page.target = target;
    page.waiting = new Map();
    page.last = 0;
    page.socket = new Socket(target.webSocketDebuggerUrl);
    page.socket.onmessage = (text) => {
      const {id, result, error} = JSON.parse(text);
      const call = page.waiting.get(id);
      if (!call) return;
      page.waiting.delete(id);
      if (error) call.reject(new Error(error.message)); else call.resolve(result);
    };
    page.socket.onclose = () => {
      page.closed = true;
      for (const call of page.waiting.values()) call.reject(new Error('the page is gone'));
      page.waiting.clear();
    };
    await page.socket.opened;
    return page;
  }

  send(method, params = {}) {
    if (this.closed) return Promise.reject(new Error('the page is gone'));
    return new Promise((resolve, reject) => {
      this.waiting.set(++this.last, {resolve, reject});
      this.socket.send(JSON.stringify({id: this.last, method, params}));
    });
  }

  // The value of a script; a promise is awaited. What the script throws is thrown here.
  async evaluate(expression) {
    const {result, exceptionDetails} = await this.send('Runtime.evaluate',
      {expression: String(expression), awaitPromise: true, returnByValue: true, userGesture: true});
    if (exceptionDetails) {
      const thrown = exceptionDetails.exception || {};
      throw new Error(thrown.description ?? thrown.value ?? exceptionDetails.text);
    }
    return result.value;
  }

  // Tries again until the script gives something true.
  async waitFor(expression, milliseconds = 30000) {
    const end = Date.now() + milliseconds;
    for (;;) {
      const value = await this.evaluate(expression).catch(() => undefined);
      if (value) return value;
      if (Date.now() > end) throw new Error(`not true after ${milliseconds} ms: ${expression}`);
      await new Promise((resolve) => setTimeout(resolve, 25));
    }
  }

  // The page as a PNG, as the browser engine draws it.
  async picture() {
    return Buffer.from((await this.send('Page.captureScreenshot', {format: 'png'})).data, 'base64');
  }

  close() { this.socket.close(); }
}
