'use strict';
// Runs a video's sound through the cue's audio effects before it leaves the page.

let actx = null; // one for the page's life
let gateModule = null; // promise: whether the noise gate could be loaded
const chained = new Set(); // videos with a chain

// Runs on the browser's audio thread, which has no page around it.
function gateProcessor() {
  registerProcessor('zuno-gate', class extends AudioWorkletProcessor {
    static get parameterDescriptors() {
      return [{ name: 'thr', defaultValue: -45, minValue: -100, maxValue: 0 }, { name: 'on', defaultValue: 0 }];
    }

    constructor() {
      super();
      this.envelope = 0;
      this.gain = 1;
      this.hold = 0;
    }

    process([input], [output], parameters) {
      if (!input?.length) return true;
      const threshold = 10 ** (parameters.thr[0] / 20);
      const works = parameters.on[0] > 0.5;
      const fall = Math.exp(-1 / (0.06 * sampleRate));
      const opening = Math.exp(-1 / (0.002 * sampleRate));
      const closing = Math.exp(-1 / (0.15 * sampleRate));
      const holdLength = Math.round(0.15 * sampleRate);
      let { envelope, gain, hold } = this;
      for (let i = 0; i < input[0].length; i++) {
        let level = 0;
        for (const channel of input) level = Math.max(level, Math.abs(channel[i]));
        envelope = level > envelope ? level : level + (envelope - level) * fall;
        let open = true;
        if (works) {
          if (envelope >= threshold) hold = holdLength;
          else if (hold > 0) hold--;
          open = hold > 0;
        }
        const target = open ? 1 : 0;
        gain = target + (gain - target) * (open ? opening : closing);
        for (let c = 0; c < output.length; c++) output[c][i] = (input[c] ?? input[0])[i] * gain;
      }
      Object.assign(this, { envelope, gain, hold });
      return true;
    }
  });
}

const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
const logFx = (text) => invoke('ui_log', { msg: text }).catch(() => {});

function loadGate() {
  gateModule ??= (async () => {
    const address = URL.createObjectURL(new Blob([`(${gateProcessor})()`], { type: 'text/javascript' }));
    try {
      await actx.audioWorklet.addModule(address);
      return true;
    } catch (error) {
      logFx('audio gate unavailable: ' + error);
      return false;
    } finally {
      URL.revokeObjectURL(address);
    }
  })();
  return Promise.race([gateModule, pause(1500).then(() => false)]);
}

function buildChain(video, withGate) {
  const filter = (type, frequency) => new BiquadFilterNode(actx, { type, frequency, Q: type === 'peaking' ? 0.7 : 1 });
  const fx = {
    source: actx.createMediaElementSource(video),
    split: actx.createChannelSplitter(2),
    l1: actx.createGain(), // left to left
    l2: actx.createGain(), // left to right
    r1: actx.createGain(), // right to right
    r2: actx.createGain(), // right to left
    merge: actx.createChannelMerger(2),
    gain: actx.createGain(),
    gate: withGate ? new AudioWorkletNode(actx, 'zuno-gate', { outputChannelCount: [2] }) : null,
    low: filter('lowshelf', 100),
    mid: filter('peaking', 1000),
    high: filter('highshelf', 8000),
    comp: new DynamicsCompressorNode(actx, { knee: 6, attack: 0.005, release: 0.12 }),
    pan: actx.createStereoPanner(),
  };
  fx.source.connect(fx.split);
  for (const [gain, from, to] of [[fx.l1, 0, 0], [fx.l2, 0, 1], [fx.r1, 1, 1], [fx.r2, 1, 0]]) {
    fx.split.connect(gain, from);
    gain.connect(fx.merge, 0, to);
  }
  const line = [fx.merge, fx.gain, fx.gate, fx.low, fx.mid, fx.high, fx.comp, fx.pan, actx.destination].filter(Boolean);
  line.reduce((from, to) => from.connect(to));
  return fx;
}

const MATRIX = { left: [1, 1, 0, 0], right: [0, 0, 1, 1], mono: [0.5, 0.5, 0.5, 0.5], stereo: [1, 0, 1, 0] };

function setChain(chain, fx) {
  const within = (value, low, high) => Math.min(high, Math.max(low, value));
  chain.gain.gain.value = 10 ** ((fx.gainDb || 0) / 20);
  chain.low.gain.value = fx.eqLow || 0;
  chain.mid.gain.value = fx.eqMid || 0;
  chain.high.gain.value = fx.eqHigh || 0;
  chain.comp.threshold.value = fx.comp ? within(fx.compDb ?? -18, -60, 0) : 0;
  chain.comp.ratio.value = fx.comp ? within(fx.compRatio || 4, 1, 20) : 1;
  chain.pan.pan.value = within(fx.pan || 0, -1, 1);
  const matrix = MATRIX[fx.channels] ?? MATRIX.stereo;
  [chain.l1, chain.l2, chain.r1, chain.r2].forEach((node, i) => {
    node.gain.value = matrix[i];
  });
  if (!chain.gate) return;
  chain.gate.parameters.get('on').value = fx.gate ? 1 : 0;
  chain.gate.parameters.get('thr').value = within(fx.gateDb ?? -45, -80, 0);
}

// On a busy machine the gate comes later than the sound.
function addGate(video) {
  const fx = video._fx;
  fx.gate = new AudioWorkletNode(actx, 'zuno-gate', { outputChannelCount: [2] });
  fx.gain.disconnect();
  fx.gain.connect(fx.gate).connect(fx.low);
  setChain(fx, video._fxWanted || {});
}

async function applyAudioFx(video, fx) {
  try {
    video._fxWanted = fx;
    if (!video._fx) {
      if (!fx) return;
      actx ??= new AudioContext();
      if (actx.state !== 'running') await Promise.race([actx.resume(), pause(800)]);
      if (actx.state !== 'running') {
        logFx(`audio fx: AudioContext ${actx.state} - sound plays without EQ`);
        return;
      }
      const withGate = await loadGate();
      if (!video._fx) {
        video._fx = buildChain(video, withGate);
        chained.add(video);
        if (!withGate) gateModule.then(came => { if (came && video._fx) addGate(video); });
      }
    }
    setChain(video._fx, video._fxWanted || {}); // the newest, should it have changed during the wait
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
    for (const node of Object.values(video._fx)) node?.disconnect();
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
  actx = gateModule = null;
  for (const video of chained) if (video.isConnected) leaveContext(video);
}, 1000);
