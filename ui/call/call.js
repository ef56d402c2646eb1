'use strict';
// What the two pages of a call share: how they find each other over the call server, and what keeps a player playing.

const pause = (ms) => new Promise((done) => setTimeout(done, ms));

// A network that was away leaves connections behind on which nothing comes any more, and the browser waits there for ever.
function fetchWithin(ms, address, options, abort = new AbortController()) {
  const timer = setTimeout(() => abort.abort(), ms);
  return fetch(address, { ...options, signal: abort.signal }).finally(() => clearTimeout(timer));
}

// Leaves the other page messages and hears its own. It begins anew by itself when the server, or the room in it, is gone.
class Meeting {
  // `heard` gets each message, one after the other; `refused` why the server lets this page not in, and how often in a row:
  // 'absent' (no such call yet), 'busy' (another page has its place) or 'unreachable'. `greeting` is said with each hello.
  constructor({ server, room, side, key, who = '', heard, refused, greeting = () => {} }) {
    Object.assign(this, { address: `${server}/api/v1/call/${room}/${side}`, key, who, heard, refused, greeting });
    this.sent = Promise.resolve();
    this.stun = 0; // the server's port for it
    this.asked = 0; // when the question began that waits for messages
    this.missed = 0; // answers, one after the other
    this.waits = false; // for the place of another page
    addEventListener('online', () => this.askAnew());
  }

  // For whoever notices that the way may be dead. A young question stays: on a slow line it would never get through.
  askAnew() {
    if (Date.now() - this.asked > 3000) this.question?.abort();
  }

  // In this order: a path to this page is of no use before the answer it belongs to.
  send(type, data) {
    const message = JSON.stringify({ type, key: this.key, who: this.who, waits: this.waits, data });
    this.sent = this.sent.then(() => fetchWithin(5000, this.address, { method: 'POST', body: message })).catch(() => null);
    return this.sent;
  }

  miss(why) { this.refused(why, ++this.missed); }

  hello() { return this.send('hello', this.greeting()); }

  async greet() {
    const answer = await this.hello();
    if (!answer?.ok) {
      this.waits ||= answer?.status === 409;
      this.miss({ 404: 'absent', 409: 'busy' }[answer?.status] ?? 'unreachable');
      return false;
    }
    this.missed = 0;
    this.waits = false;
    const { since, stun } = await answer.json();
    this.since = since;
    this.stun = stun;
    return true;
  }

  async run() {
    for (;;) {
      try {
        if (this.since === undefined && !(await this.greet())) {
          await pause(1000);
          continue;
        }
        this.question = new AbortController();
        this.asked = Date.now();
        const address = `${this.address}?key=${this.key}&who=${this.who}&since=${this.since}`;
        const answer = await fetchWithin(30000, address, { cache: 'no-store' }, this.question).catch((problem) => {
          if (problem.name !== 'AbortError') this.miss('unreachable');
          throw problem;
        });
        if (!answer.ok) this.since = undefined;
        else {
          this.missed = 0;
          for (const message of (await answer.json()).messages) {
            this.since = Math.max(this.since, message.n);
            await this.heard(message);
          }
        }
      } catch (problem) {
        if (problem.name === 'AbortError') continue;
        console.warn('call: ' + problem);
        await pause(1000);
      }
    }
  }

  // Bye, also while the page is being closed.
  leave() { navigator.sendBeacon(this.address, JSON.stringify({ type: 'bye', key: this.key })); }
}

// A browser begins with a small, blurred picture and lets it grow for 15 s, unless the other side's description names the
// rate to begin with. And it sends sound in mono to whoever has not asked for stereo.
function improveDescription({ type, sdp }) {
  const vp8 = sdp.match(/a=rtpmap:(\d+) VP8\/90000\r\n/);
  if (vp8 && !sdp.includes(`a=fmtp:${vp8[1]} `)) {
    sdp = sdp.replace(vp8[0], `${vp8[0]}a=fmtp:${vp8[1]} x-google-start-bitrate=3000\r\n`);
  }
  const opus = sdp.match(/a=rtpmap:(\d+) opus\/48000/i);
  const settings = opus && sdp.match(new RegExp(`a=fmtp:${opus[1]} [^\r\n]*`));
  if (settings && !/[ ;]stereo=1/.test(settings[0])) sdp = sdp.replace(settings[0], `${settings[0]};stereo=1`);
  return { type, sdp };
}

// When the machine's sound server goes away, and once more when it returns, the browser gives a player up for good. Looks
// twice a second whether it still plays, and plays the stream anew when not.
function keepPlaying(player, stream, isPlaying) {
  const timer = setInterval(() => {
    if (player.srcObject !== stream) return clearInterval(timer);
    if (isPlaying()) return;
    player.srcObject = null;
    player.srcObject = stream;
    player.play().catch(() => {});
  }, 500);
  player.srcObject = stream;
  return player.play();
}

// What a page may send of its pictures: all that the line takes, up to this width and so many a second.
function limitPictures(connection, widest, most) {
  const sender = connection.getSenders().find(({ track }) => track?.kind === 'video');
  if (!sender) return;
  const parameters = sender.getParameters();
  if (!parameters.encodings?.length) return;
  const { width = 1280 } = sender.track.getSettings();
  parameters.encodings[0].scaleResolutionDownBy = Math.max(1, width / widest);
  parameters.encodings[0].maxFramerate = most;
  sender.setParameters(parameters).catch((problem) => console.warn('call: ' + problem));
}
