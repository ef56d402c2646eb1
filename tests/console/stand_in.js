// Stands in for the bridge and the program behind it: answers the console's commands from a small show and
// sends the events that the program would. Tests reach it as `standIn`: `calls` records what the page asked for, `fail`
// makes commands fail, `world` is the program's state, `run` runs them.
let standIn = (() => {
let self = { calls: [], fail: {}, picked: [] };
let listeners = {};

function listen(event, handler) {
  (listeners[event] ??= []).push(handler);
  return () => { listeners[event] = listeners[event].filter(other => other !== handler); };
}
function emit(event, payload) { for (const handler of listeners[event] ?? []) handler(structuredClone(payload)); }
function emitTo() {}
async function windowRect() {
  return { x: 0, y: 0, w: innerWidth * devicePixelRatio, h: innerHeight * devicePixelRatio };
}
async function pickFiles() { return self.picked; }
async function pickFolder() { return self.picked[0] ?? null; }
async function pickSave() { return self.picked[0] ?? null; }

// Every path is a picture of its own: a gradient with the file's name.
let pictures = {};
function fileAddress(path) {
  return pictures[path] ??= (() => {
    const canvas = document.createElement('canvas'), pen = canvas.getContext('2d');
    [canvas.width, canvas.height] = [480, 270];
    const hue = [...path].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 360, 7);
    const gradient = pen.createLinearGradient(0, 0, 480, 270);
    gradient.addColorStop(0, `hsl(${hue} 55% 42%)`);
    gradient.addColorStop(1, `hsl(${(hue + 50) % 360} 60% 14%)`);
    pen.fillStyle = gradient;
    pen.fillRect(0, 0, 480, 270);
    pen.fillStyle = '#fff';
    pen.font = '600 26px sans-serif';
    pen.fillText(path.split('/').pop().replace(/\.\w+$/, ''), 24, 236);
    const bytes = Uint8Array.from(atob(canvas.toDataURL('image/jpeg', 0.8).split(',')[1]), letter =>
      letter.charCodeAt(0),
    );
    return URL.createObjectURL(new Blob([bytes], { type: 'image/jpeg' }));
  })();
}

function uuid(n) { return '00000000-0000-4000-8000-' + String(n).padStart(12, '0'); }

let cueNumber = 0;
function makeCue(kind, displayName, source, more = {}) {
  return {
    id: uuid(++cueNumber),
    kind,
    source,
    displayName,
    startIndex: 1,
    autoPlay: true,
    loopVideo: false,
    volume: 100,
    muted: false,
    opts: {},
    triggers: [],
    markIn: 0,
    markOut: 0,
    speed: 1,
    health: 'Ok',
    issues: [],
    ...more,
  };
}

function outputSettings(name) {
  return {
    name,
    monitor: '',
    windowX: 0,
    windowY: 0,
    windowW: 1280,
    windowH: 720,
    aspect: 'R16x9',
    fit: 'Fit',
    transition: 'Fade',
    fadeMs: 300,
    stillImage: null,
    stinger: null,
    stingerCutMs: 500,
    stinger2: null,
    stinger2CutMs: 500,
    hideOverlays: 0,
    ndi: false,
    ndiName: '',
    omt: false,
    omtName: '',
    srt: false,
    srtUrl: '',
    decklink: '',
    decklinkMode: '1080p30',
  };
}

let monitors = [
  { device: 'eDP-1', x: 0, y: 0, w: 1920, h: 1080, primary: true },
  { device: 'HDMI-1', x: 1920, y: 0, w: 1920, h: 1080, primary: false },
];
let windowNumber = 0;  // never used twice
function outputStatus(ch, settings, label = 'program-' + windowNumber++) {
  return {
    sameScreen: false,
    inTile: !settings.monitor && !settings.windowW,
    ch,
    name: settings.name,
    label,
    hidden: false,
    mode: settings.monitor ? 'monitor' : 'window',
    device: settings.monitor || 'eDP-1',
    rect: [0, 0, 1920, 1080],
    lost: false,
    released: false,
    curtain: 'None',
    monitors,
    consoleMonitor: 'eDP-1',
    settings,
    warning: null,
    overlays: Array(8).fill(null),
    overlaysPvw: Array(8).fill(null),
  };
}

let world = {
  show: {
    version: 2,
    name: '',
    outputs: [],
    overlayFx: [],
    cues: [
      makeCue('Image', 'Welcome screen', '/show/welcome.png', { opts: { color: '#1e88e5' } }),
      makeCue('Video', 'Opening film', '/show/opening.mp4'),
      makeCue('Pdf', 'Keynote - annual report', '/show/keynote.pdf', { opts: { color: '#2e7d32' } }),
      makeCue('Camera', 'Stage camera', 'USB Camera', {
        camera: { deviceId: 'x', width: 1920, height: 1080, fps: 30, audio: '' },
      }),
      makeCue('Canva', 'Sponsors', 'https://example.org/sponsors', { fallbackVideo: '/show/backup.mp4' }),
      makeCue('Image', 'Break photos', '/show/a.jpg', {
        list: { files: ['/show/a.jpg', '/show/b.jpg', '/show/c.jpg'], intervalS: 5, shuffle: false },
      }),
      makeCue('Image', 'Speaker and slides', '', {
        layers: [
          { cue: uuid(3), layout: { zoom: 0.5, x: -0.5, y: 0 } },
          { cue: uuid(1), layout: { zoom: 0.5, x: 0.5, y: 0 } },
        ],
      }),
      makeCue('Video', 'Phần kết — cảm ơn quý khách', '/show/ending.mp4', {
        health: 'Warning',
        issues: ['Converting for playback 42%'],
        loopVideo: true,
      }),
      makeCue('Image', 'Missing logo', '/show/Sponsor - logo.png', {
        health: 'Error',
        issues: ['File not found: /show/Sponsor - logo.png'],
      }),
    ],
  },
  path: '/home/operator/Shows/annual-meeting.zushow',
  settings: {
    language: new URLSearchParams(location.search).get('lang') ?? 'en',
    swapOnTake: true,
    hotkeys: {
      Take: ['Enter', 'F12'],
      NextStep: ['ArrowRight', 'Space', 'PageDown'],
      PrevStep: ['ArrowLeft', 'PageUp'],
      NextItem: ['Ctrl+ArrowRight'],
      PrevItem: ['Ctrl+ArrowLeft'],
      PreviewNext: ['ArrowDown'],
      PreviewPrev: ['ArrowUp'],
      PlayPause: ['KeyP'],
      Black: ['KeyB', 'Period'],
      Hold: ['KeyH'],
      Still: ['KeyS'],
      Restore: ['Escape'],
      Jump: ['Ctrl+KeyG'],
      Fallback: ['Ctrl+KeyF'],
    },
  },
  outputs: [outputStatus(0, outputSettings('Main stage'))],
  channels: [{ ch: 0, preview: null, program: null, lastError: null, source: 'program', aux: null }],
  logs: [
    { time: '2020-01-05T18:02:11', level: 'INFO', msg: 'Added 9 cues' },
    { time: '2020-01-05T18:02:14', level: 'ERROR', msg: 'Recording: the disk is full' },
    { time: new Date().toISOString(), level: 'WARN', msg: 'Input "Missing logo": file not found' },
  ],
  recording: null,
  cast: {
    fps: 30,
    audio: 'app',
    outWidth: 1920,
    outHeight: 1080,
    ndiName: 'Zuno',
    ndiSource: '',
    ndiWidth: 1920,
    ndiHeight: 1080,
    ndiInputs: false,
    streams: [],
    recorders: [0, 1].map(i => ({
      enabled: i === 0,
      source: 'pgm:0',
      format: 'mp4',
      folder: '',
      folder2: '',
      namePattern: 'Zuno_{date}_{time}',
      splitMinutes: 0,
      splitMb: 0,
      multitrack: false,
      quality: {
        width: 1920,
        height: 1080,
        fps: 30,
        videoKbps: 6000,
        audioKbps: 160,
        keyframeSecs: 2,
        profile: 'high',
        rate: 'cbr',
        encoder: 'auto',
        codec: 'h264',
      },
    })),
  },
  gpu: { mode: 'auto', hwVideoDecode: true, runningMode: 'auto', runningHwVideoDecode: true, adapters: [] },
};

function pagesOf(cue) {
  return cue.kind === 'Pdf' ? Array.from({ length: 12 }, (_, i) => `/cache/page ${i + 1}.png`) : [];
}

function busOf(cue, itemIndex = 1) {
  const video = cue.kind === 'Video', pages = pagesOf(cue), count = pages.length || cue.list?.files.length || 1;
  const render = video ? { type: 'video', path: cue.source, looped: cue.loopVideo, playing: true, rate: 1, seekTo: 0 }
    : cue.kind === 'Canva' ? { type: 'browser', url: cue.source }
    : cue.kind === 'Camera' ? { type: 'camera', label: cue.source, deviceId: 'x', width: 1920, height: 1080, fps: 30 }
    : { type: 'image', path: pages[itemIndex - 1] ?? cue.list?.files[itemIndex - 1] ?? cue.source };
  return {
    cue,
    render,
    info: {
      state: 'Ready',
      error: null,
      warning: null,
      itemIndex,
      itemCount: count,
      step: 0,
      steps: 0,
      supportsSteps: false,
      supportsPlay: video,
      playing: video,
      livePreview: true,
      positionKnown: true,
      inTransition: false,
      thumbnails: pages,
      stepCounts: pages.map(() => 0),
      video: video ? { looped: cue.loopVideo, muted: false, volume: 100 } : null,
    },
  };
}

function sendEngine(pending = 0) {
  emit('engine', { channels: world.channels, pending, preparing: false, standby: [] });
}
function sendShow() { emit('show', { show: world.show, path: world.path, dirty: false }); }
function sendOutputs() { emit('outputs', world.outputs); return structuredClone(world.outputs); }
function worldCue(id) { return world.show.cues.find(cue => cue.id === id); }

function castStatus() {
  const secs = world.recording ? (performance.now() - world.recording) / 1000 : 0;
  const output = {
    id: 'record:1',
    kind: 'recording',
    name: 'Recording 1',
    state: 'live',
    secs,
    kbps: 6120,
    bytes: secs * 765000,
    dropped: 0,
    error: null,
    path: '/home/operator/Videos/Zuno/Zuno_2026-01-05.mp4',
    connections: 0,
  };
  return {
    running: Boolean(world.recording),
    encoder: 'libx264',
    hardware: false,
    audio: 'App',
    fps: 30,
    encoders: [],
    outputs: world.recording ? [output] : [],
    inputs: [],
    iso: [],
  };
}

function castView() {
  return {
    config: world.cast,
    keySet: [],
    passSet: [],
    recordDir: '/home/operator/Videos/Zuno',
    status: castStatus(),
    ndi: null,
    ndiInfo: null,
    omt: null,
    screens: world.outputs.map((output, ch) => ({ id: 'pgm:' + ch, name: output.name })),
    cues: world.show.cues.map(cue => ({ id: 'in:' + cue.id, name: cue.displayName, kind: cue.kind })),
    monitors: monitors.map((monitor, i) => ({
      id: 'mon:' + monitor.device,
      n: i + 1,
      w: monitor.w,
      h: monitor.h,
      primary: monitor.primary,
    })),
    services: [],
  };
}

let commands = {
  ink_get: () => ({ on: false, tool: 'pen', color: '#ef4444', width: 4, autoClear: true }),
  get_state: () => (
    setTimeout(sendEngine, 20),
    {
      show: { show: world.show, path: world.path, dirty: false },
      settings: world.settings,
      outputs: world.outputs,
      active: 0,
      logs: world.logs,
      recovery: world.recovery ?? null,
    }
  ),
  cue_thumbs: () =>
    world.show.cues.map(cue => ({
      id: cue.id,
      thumb: ['Camera', 'Canva'].includes(cue.kind) || cue.health === 'Error' ? null : cue.source || null,
      video: null,
    })),
  select_preview: ({ ch, id }) => {
    world.channels[ch].preview = busOf(worldCue(id));
    sendEngine();
    return null;
  },
  preview_goto: ({ ch, index }) => {
    world.channels[ch].preview = busOf(world.channels[ch].preview.cue, index);
    sendEngine();
    return null;
  },
  program_goto: ({ ch, index }) => {
    world.channels[ch].program = busOf(world.channels[ch].program.cue, index);
    sendEngine();
    return null;
  },
  command: ({ ch, cmd, cueId }) => {
    const channel = world.channels[ch],
      curtain = { Black: 'Black', Hold: 'Hold', Still: 'Still', Restore: 'None' }[cmd];
    if (cueId) channel.preview = busOf(worldCue(cueId));
    if (cmd === 'Take' && channel.preview && !world.refuseTake)
      [channel.program, channel.preview] = [channel.preview, channel.program];
    if (curtain) {
      world.outputs[ch].curtain = curtain;
      emit('output-status', world.outputs[ch]);
    }
    sendEngine();
    return null;
  },
  end_program: ({ ch }) => {
    world.channels[ch].program = null;
    sendEngine();
    return null;
  },
  set_language: ({ lang }) => {
    emit('lang', lang);
    return lang;
  },
  update_cue: ({ cue }) => {
    world.show.cues = world.show.cues.map(old => (old.id === cue.id ? cue : old));
    sendShow();
    return null;
  },
  remove_cue: ({ id }) => {
    world.show.cues = world.show.cues.filter(cue => cue.id !== id);
    sendShow();
    return null;
  },
  move_cue: ({ id, to }) => {
    const cue = worldCue(id),
      rest = world.show.cues.filter(other => other !== cue);
    rest.splice(to, 0, cue);
    world.show.cues = rest;
    sendShow();
    return null;
  },
  overlay_toggle: ({ ch, slot, preview, cueId }) => {
    const side = world.outputs[ch][preview ? 'overlaysPvw' : 'overlays'],
      cue = worldCue(cueId);
    side[slot] =
      !cue || side[slot]?.cueId === cueId
        ? null
        : {
            cueId,
            name: cue.displayName,
            kind: 'image',
            src: cue.source,
            loop: false,
            muted: true,
            layout: { zoom: 0.3, x: 0.6, y: 0.6 },
            volume: 100,
          };
    emit('output-status', world.outputs[ch]);
    return null;
  },
  add_output: () => {
    const ch = world.outputs.length;
    world.outputs.push(outputStatus(ch, outputSettings('Screen ' + (ch + 1))));
    world.channels.push({ ch, preview: null, program: null, lastError: null, source: 'program', aux: null });
    sendEngine();
    return sendOutputs();
  },
  remove_output: ({ ch }) => {
    world.outputs.splice(ch, 1);
    world.channels.splice(ch, 1);
    world.outputs.forEach((output, i) => {
      output.ch = world.channels[i].ch = i;
    });
    sendEngine();
    return sendOutputs();
  },
  set_output: ({ ch, settings }) => {
    const { label, curtain } = world.outputs[ch];
    world.outputs[ch] = { ...outputStatus(ch, settings, label), curtain };
    return sendOutputs();
  },
  set_outputs_released: ({ on }) => {
    for (const output of world.outputs) output.released = on;
    sendOutputs();
    return on;
  },
  set_screen_source: ({ ch, source, cueId }) => {
    Object.assign(world.channels[ch], { source, aux: cueId ? busOf(worldCue(cueId)) : null });
    sendEngine();
    return null;
  },
  program_frame: async ({ ch, w, h }) => {
    const render = world.channels[ch]?.program?.render;
    if (!render?.path) return new ArrayBuffer(0);
    const image = new Image();
    image.src = fileAddress(render.path);
    await image.decode();
    const canvas = new OffscreenCanvas(w, h);
    canvas.getContext('2d').drawImage(image, 0, 0, w, h);
    return (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer();
  },
  cue_source_info: () => ({ width: 1920, height: 1080, codec: 'avc1', duration: 95 }),
  cast_get: castView,
  cast_set: ({ config }) => {
    world.cast = config;
    return castView();
  },
  cast_record: ({ on }) => {
    world.recording = on ? performance.now() : null;
    return castStatus();
  },
  decklink_devices: () => ({ devices: [], error: 'driver too old' }),
  cast_name_preview: ({ pattern, format }) =>
    pattern.replace('{date}', '2026-01-05').replace('{time}', '18-02-11') + '.' + format,
  controllers_list: () => ['Stream Deck MK.2 (15 keys)', 'X-keys (PID 0405)'],
  get_gpu: () => world.gpu,
  set_gpu: ({ mode, hwVideoDecode }) => Object.assign(world.gpu, { mode, hwVideoDecode }),
  reset_hotkeys: () => world.settings,
  list_folder: () => ['/show/x.jpg', '/show/y.jpg'],
};

async function invoke(name, args = {}) {
  self.calls.push([name, structuredClone(args)]);
  await null;
  if (self.fail[name]) throw self.fail[name];
  const answer = await (commands[name]?.(args) ?? null);
  return answer instanceof ArrayBuffer ? answer : structuredClone(answer);
}

Object.assign(globalThis, {
  invoke,
  listen,
  emitTo,
  windowLabel: 'main',
  windowRect,
  fileAddress,
  pickFiles,
  pickFolder,
  pickSave,
});

// For the tests: what they wait for and compare, and their run.
const pause = ms => new Promise(done => setTimeout(done, ms));
const until = async (what, test, limit = 20000) => {
  for (const end = performance.now() + limit; ; await pause(10)) {
    if (test()) return;
    if (performance.now() > end) throw new Error(what + ' did not happen');
  }
};
const same = (got, wanted, what = '') => {
  if (JSON.stringify(got) !== JSON.stringify(wanted))
    throw new Error(`${what} got ${JSON.stringify(got)}, wanted ${JSON.stringify(wanted)}`);
};
async function run(tests) {
  let failed = 0;
  await until('the start', () => S.ready && S.engine);
  for (const [name, test] of Object.entries(tests)) {
    self.calls.length = 0;
    try {
      await test();
      console.log('ok ' + name);
    } catch (error) {
      failed++;
      console.log('FAILED ' + name + ': ' + error.message);
      for (const dialog of openDialogs()) dialog.close('cancel');
    }
  }
  console.log(`tests done: ${failed} of ${Object.keys(tests).length} failed`);
}

return Object.assign(self, {
  world,
  commands,
  emit,
  makeCue,
  busOf,
  sendEngine,
  sendShow,
  sendOutputs,
  outputStatus,
  outputSettings,
  pause,
  until,
  same,
  run,
});
})();
