'use strict';
// Runs a video's sound through the cue's audio effects before it leaves the page: the same, in the same order and with the
// same figures, that microphones get from the program. The fader comes last, so that softer music keeps its gate open.

let actx = null; // one for the page's life
let effectsModule = null; // promise: whether the effects could be loaded
const chained = new Set(); // videos with a chain

// Runs on the browser's audio thread, which has no page around it. Gets all its figures from `describeEffects`.
function effectsProcessor() {
  const kept = (seconds) => Math.exp(-1 / (seconds * sampleRate)); // of a distance, after one frame
  const smooth = kept(0.004); // a jump of the level would click

  class Filter {
    constructor() {
      this.memory = [0, 0, 0, 0];
    }

    run(side, x) {
      const { memory } = this;
      const [b0, b1, b2, a1, a2] = this.parts;
      const y = b0 * x + memory[side];
      memory[side] = b1 * x - a1 * y + memory[side + 2];
      memory[side + 2] = b2 * x - a2 * y;
      return y;
    }
  }

  class Gate {
    constructor() {
      Object.assign(this, { fall: kept(0.06), opening: kept(0.002), closing: kept(0.15), longest: 0.15 * sampleRate });
      Object.assign(this, { envelope: 0, gain: 1, hold: 0 });
    }

    factor(level) {
      this.envelope = level > this.envelope ? level : level + (this.envelope - level) * this.fall;
      if (this.envelope >= this.threshold) this.hold = this.longest;
      else if (this.hold > 0) this.hold--;
      const target = this.hold > 0 ? 1 : 0;
      this.gain = target + (this.gain - target) * (target ? this.opening : this.closing);
      return this.gain;
    }
  }

  class Compressor {
    constructor() {
      Object.assign(this, { attack: kept(0.005), release: kept(0.12), envelope: 0 });
    }

    factor(level) {
      this.envelope = level + (this.envelope - level) * (level > this.envelope ? this.attack : this.release);
      return this.envelope > this.threshold ? (this.envelope / this.threshold) ** -this.slope : 1;
    }
  }

  registerProcessor('zuno-effects', class extends AudioWorkletProcessor {
    constructor({ processorOptions }) {
      super();
      this.filters = [new Filter(), new Filter(), new Filter()];
      this.gate = new Gate();
      this.compressor = new Compressor();
      this.use(processorOptions);
      this.levels = [...this.wanted];
      this.port.onmessage = ({ data }) => this.use(data);
    }

    use({ gain, filters, gate, compressor, matrix, fader }) {
      this.wanted = [gain, ...matrix.map((part) => part * fader)];
      filters.forEach((parts, i) => {
        const filter = this.filters[i];
        if (!filter.parts) filter.memory.fill(0); // what it remembers of sound long past would be heard as a bang
        filter.parts = parts;
      });
      this.working = this.filters.filter(({ parts }) => parts);
      this.gate.threshold = gate;
      Object.assign(this.compressor, compressor);
    }

    process([[left, right]], [[toLeft, toRight]]) {
      const { levels, wanted, working, gate, compressor } = this;
      for (let i = 0; i < toLeft.length; i++) {
        for (let k = 0; k < 5; k++) levels[k] = wanted[k] + (levels[k] - wanted[k]) * smooth;
        let l = left ? left[i] * levels[0] : 0;
        let r = left ? right[i] * levels[0] : 0;
        for (const filter of working) {
          l = filter.run(0, l);
          r = filter.run(1, r);
        }
        const level = Math.max(Math.abs(l), Math.abs(r));
        let factor = gate.threshold ? gate.factor(level) : 1;
        if (compressor.slope) factor *= compressor.factor(level * factor);
        toLeft[i] = factor * (l * levels[1] + r * levels[2]);
        toRight[i] = factor * (l * levels[3] + r * levels[4]);
      }
      return true;
    }
  });
}

const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
const logFx = (text) => invoke('ui_log', { msg: text }).catch(() => {});

function loadEffects() {
  effectsModule ??= (async () => {
    const address = URL.createObjectURL(new Blob([`(${effectsProcessor})()`], { type: 'text/javascript' }));
    try {
      await actx.audioWorklet.addModule(address);
      return true;
    } catch (error) {
      logFx('audio effects unavailable: ' + error);
      return false;
    } finally {
      URL.revokeObjectURL(address);
    }
  })();
  return effectsModule;
}

const within = (value, low, high) => Math.min(high, Math.max(low, value));
const factorOf = (db) => 10 ** (db / 20);

// The filters of R. Bristow-Johnson's "Audio EQ cookbook": shelves of slope 1, a peak of Q 0.7. None when it does nothing.
function filterOf(type, frequency, db, sampleRate) {
  if (Math.abs(db) < 0.05) return null;
  const a = 10 ** (db / 40);
  const turn = (2 * Math.PI * frequency) / sampleRate;
  const cos = Math.cos(turn);
  let b0, b1, b2, a0, a1, a2;
  if (type === 'peak') {
    const alpha = Math.sin(turn) / 1.4;
    [b0, b1, b2, a0, a1, a2] = [1 + alpha * a, -2 * cos, 1 - alpha * a, 1 + alpha / a, -2 * cos, 1 - alpha / a];
  } else {
    const rise = Math.sqrt(2 * a) * Math.sin(turn);
    const way = type === 'low' ? 1 : -1;
    const [more, less] = [a + 1, (a - 1) * way];
    b0 = a * (more - less * cos + rise);
    b1 = 2 * a * (less - more * cos);
    b2 = a * (more - less * cos - rise);
    a0 = more + less * cos + rise;
    a1 = -2 * (less + more * cos);
    a2 = more + less * cos - rise;
  }
  return [b0, b1, b2, a1, a2].map((part) => part / a0);
}

// From left to left, right to left, left to right and right to right.
const SIDES = { left: [1, 0, 1, 0], right: [0, 1, 0, 1], mono: [0.5, 0.5, 0.5, 0.5], stereo: [1, 0, 0, 1] };

function describeEffects(fx, fader, sampleRate) {
  const pan = within(fx.pan || 0, -1, 1);
  const [toLeft, toRight] = [Math.min(1, 1 - pan), Math.min(1, 1 + pan)];
  const [ll, rl, lr, rr] = SIDES[fx.channels] ?? SIDES.stereo;
  const filter = (type, frequency, db) => filterOf(type, frequency, within(db || 0, -15, 15), sampleRate);
  return {
    gain: factorOf(within(fx.gainDb || 0, -24, 24)),
    filters: [filter('low', 100, fx.eqLow), filter('peak', 1000, fx.eqMid), filter('high', 8000, fx.eqHigh)],
    gate: fx.gate ? factorOf(within(fx.gateDb ?? -45, -80, 0)) : 0,
    compressor: {
      threshold: factorOf(within(fx.compDb ?? -18, -60, 0)),
      slope: fx.comp ? 1 - 1 / within(fx.compRatio || 4, 1, 20) : 0,
    },
    matrix: [ll * toLeft, rl * toLeft, lr * toRight, rr * toRight],
    fader,
  };
}

function makeEffects(context, fx, fader) {
  const effects = new AudioWorkletNode(context, 'zuno-effects', {
    // Films in mono are heard on both sides, and of 5.1 each side gets the middle, where speech is.
    channelCount: 2, channelCountMode: 'explicit', channelInterpretation: 'speakers', outputChannelCount: [2],
    processorOptions: describeEffects(fx ?? {}, fader, context.sampleRate),
  });
  effects.addEventListener('processorerror', () => logFx('audio fx: the effects have failed'));
  return effects;
}

async function makeChain(video) {
  actx ??= new AudioContext();
  if (actx.state !== 'running') await Promise.race([actx.resume(), pause(800)]);
  if (actx.state !== 'running') {
    logFx(`audio fx: AudioContext ${actx.state} - sound plays without EQ`);
    return;
  }
  if (!(await loadEffects()) || video._fx) return;
  const source = actx.createMediaElementSource(video);
  const effects = makeEffects(actx, video._fxWanted, 0);
  source.connect(effects).connect(actx.destination);
  video._fx = { source, effects };
  chained.add(video);
  video.fader = (level) => {
    video._fx.settings = describeEffects(video._fxWanted ?? {}, level, effects.context.sampleRate);
    effects.port.postMessage(video._fx.settings);
  };
}

async function applyAudioFx(video, fx) {
  try {
    video._fxWanted = fx;
    if (!video._fx && fx) await makeChain(video);
    if (video._fx) ZunoPicture.moveFader(video); // with the newest effects, should they have changed during the wait
  } catch (error) {
    logFx('audio fx: ' + error);
  }
}

// A chain would keep a removed video and its decoder for the page's life. Two misses, since a video that is only moved
// in the page is outside for a moment.
setInterval(() => {
  for (const video of chained) {
    video._fxMisses = video.isConnected ? 0 : (video._fxMisses || 0) + 1;
    if (video._fxMisses < 2) continue;
    video._fx.source.disconnect();
    video._fx.effects.disconnect();
    chained.delete(video);
    delete video._fx;
    video.pause();
    video.removeAttribute('src');
    video.load();
  }
}, 2000);

// When the machine's sound server goes away, the context stands still, and with it all videos that play through it. They
// play on without effects, which nobody hears, and get them again when they are loaded anew with their sound
// (shared/sound-recovery.js).
async function leaveContext(video) {
  const fresh = await ZunoPicture.renew(video);
  fresh?.addEventListener('emptied', () => fresh.getAttribute('src') && applyAudioFx(fresh, video._fxWanted), { once: true });
}

let heardUntil = -1;
setInterval(() => {
  if (actx?.state !== 'running') return;
  const stands = actx.currentTime === heardUntil;
  heardUntil = actx.currentTime;
  if (!stands) return;
  logFx('audio fx: the sound output has stopped');
  actx.close();
  actx = effectsModule = null;
  for (const video of chained) if (video.isConnected) leaveContext(video);
}, 1000);
