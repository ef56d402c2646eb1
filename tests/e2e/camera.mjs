// Stands in for a remote-controlled camera: it takes VISCA commands over TCP, UDP, or UDP with numbered packets
// ("sony"), answers as cameras do, and knows whether it moves.
//
//   const camera = await StandInCamera.start('tcp');
//   camera.entry           {id, host, port, protocol...} for the show's list
//   camera.moves           it turns or zooms
//   camera.received        its commands in hexadecimal, oldest first
//   await camera.restart() connections end, and it counts anew
import dgram from 'node:dgram';
import net from 'node:net';

export class StandInCamera {
  static async start(protocol = 'tcp', port = 0) {
    const camera = new StandInCamera(protocol);
    await camera.open(port);
    return camera;
  }

  constructor(protocol) {
    Object.assign(this, {protocol, received: [], turns: false, zooms: false, expected: null});
  }

  get moves() { return this.turns || this.zooms; }
  get entry() {
    const {protocol, port} = this;
    return {id: `${protocol}-${port}`, name: `Stage ${protocol}`, host: '127.0.0.1', port, protocol, address: 1, input: ''};
  }

  async open(port) {
    this.links = new Set();
    if (this.protocol === 'tcp') {
      this.server = net.createServer((link) => {
        this.links.add(link);
        let rest = Buffer.alloc(0);
        link.on('error', () => {});
        link.on('close', () => this.links.delete(link));
        link.on('data', (data) => {
          rest = Buffer.concat([rest, data]);
          for (let end; (end = rest.indexOf(0xff)) >= 0; rest = rest.subarray(end + 1)) {
            this.obey(rest.subarray(0, end + 1));
            link.write(Buffer.from([0x90, 0x41, 0xff, 0x90, 0x51, 0xff]));
          }
        });
      });
      await new Promise((done) => this.server.listen(port, '127.0.0.1', done));
    } else {
      this.server = dgram.createSocket('udp4');
      this.server.on('message', (data, {port, address}) => {
        this.takeDatagram(data, (...bytes) => this.server.send(Buffer.from(bytes), port, address));
      });
      await new Promise((done) => this.server.bind(port, '127.0.0.1', done));
    }
    this.port = this.server.address().port;
  }

  takeDatagram(data, answer) {
    if (this.protocol !== 'sony') {
      this.obey(data);
      return answer(0x90, 0x41, 0xff);
    }
    const number = data.readUInt32BE(4), counted = [...data.subarray(4, 8)];
    if (data[0] === 0x02) {  // begin to count anew
      this.expected = 1;
      return answer(0x02, 0x01, 0, 1, ...counted, 0x01);
    }
    if (this.expected !== null && number !== this.expected) return answer(0x02, 0x01, 0, 2, ...counted, 0x0f, 0x01);
    this.expected = number + 1;
    this.obey(data.subarray(8));
    answer(0x01, 0x11, 0, 3, ...counted, 0x90, 0x41, 0xff);
  }

  obey(packet) {
    const text = packet.toString('hex');
    this.received.push(text);
    if (text.startsWith('81010601')) this.turns = !text.endsWith('0303ff');
    if (text.startsWith('81010407')) this.zooms = text !== '8101040700ff';
  }

  async restart() {
    await this.stop();
    this.expected = 1;
    await this.open(this.port);
  }

  async stop() {
    for (const link of this.links) link.destroy();
    await new Promise((done) => this.server.close(done));
  }
}
