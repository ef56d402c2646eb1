// The hall of the long show: a desktop with two monitors for the audience, the program, and an input of every kind. Every
// input has a colour by which its picture is known again.
import {execFileSync, spawn} from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {openGuest} from '../e2e/guest.mjs';
import {writePdf} from '../e2e/pdf.mjs';
import {freePort, startDesktop, startZuno, until} from '../e2e/zuno.mjs';
import {pause} from './floor.mjs';
import {Neighbour, Receiver, sendNdi} from './neighbours.mjs';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../..');
const build = path.join(root, 'build/release');
const monitors = [['DESK', 0, 1280, 1080], ['LEFT', 1280, 640, 360], ['RIGHT', 1920, 640, 360]]
  .map(([name, x, w, h]) => ({name, x, y: 0, w, h}));
const patience = 120000;

// Of each page, or of all. The browser's made-up camera is green, now lighter, now darker.
export const colours = {
  photo: [[220, 0, 0]], film: [[220, 220, 0]], blue: [[29, 78, 216]], web: [[220, 110, 0]], camera: [[220, 0, 220]],
  ndi: [[220, 110, 110]], frames: [[0, 110, 110]], both: [[220, 0, 0]], guest: [[0, 158, 0]],
  pages: [[0, 0, 220], [0, 220, 220], [110, 0, 220], [0, 0, 110]],
  deck: [[0x20, 0x38, 0x64], [0x70, 0x30, 0xa0], [0x38, 0x57, 0x23], [0x83, 0x3c, 0x0b]],
};
// These leave most of the picture free when they lie over it.
export const small = ['logo', 'lower', 'score', 'music'];
// What opens the console's dialogs, and what closes them all.
export const dialogs = ['#btnRecSet', '#btnStreamSet', '#btnNdiSet', '[data-act=settings]', '#btnPlaylist', '#btnReplay', '#ovlFx',
                        '#addInput', '#btnLog', '#btnFsMenu'];
export const tidy = `document.querySelectorAll('dialog[open]').forEach((dialog) => dialog.close('cancel'));
  closeCueMenu();
  toggleFullscreenMenu(false);
  if (!document.getElementById('logDrawer').hidden) toggleLog();
  0`;

const css = ([red, green, blue]) => `rgb(${red},${green},${blue})`;
const lavfi = (...sources) => sources.flatMap((source) => ['-f', 'lavfi', '-i', source]);
const h264 = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];

function makeFiles(folder) {
  const file = (name) => path.join(folder, name);
  const draw = (name, back, rectangle, size = '640x360') =>
    execFileSync('convert', ['-size', size, `xc:${back}`, '-fill', 'white', '-draw', `rectangle ${rectangle}`, `PNG32:${file(name)}`]);
  const ffmpeg = (...words) => execFileSync('ffmpeg', ['-v', 'error', ...words]);
  draw('photo.png', css(colours.photo[0]), '1000,600 1100,700', '1280x720');
  draw('logo.png', 'none', '520,280 620,340');
  fs.mkdirSync(file('frames'));
  for (let i = 0; i < 10; ++i) draw(`frames/${i}.png`, css(colours.frames[0]), `${i * 50},300 ${i * 50 + 40},340`);
  ffmpeg(...lavfi('color=0xdcdc00:s=640x360:r=25:d=60', 'testsrc2=s=160x90:r=25:d=60', 'sine=440:d=60'),
         '-filter_complex', '[0][1]overlay=440:230', ...h264, file('film.mp4'));
  ffmpeg(...lavfi('sine=880:d=60'), file('music.wav'));
  writePdf(file('pages.pdf'), colours.pages);
  execFileSync(path.join(root, 'tests/samples/make-deck'), [file('deck.pptx')]);
  fs.writeFileSync(file('web.html'), `<body style="background:${css(colours.web[0])}"><style>
    @keyframes turn { to { rotate: 360deg } }
    div { position: fixed; right: 9%; bottom: 12%; width: 9vw; height: 9vw; background: white; animation: turn 3s linear infinite }
    </style><div></div>`);
}

async function addInputs({folder, call, main}) {
  const file = (name) => path.join(folder, name);
  await call('add_sources', {paths: ['photo.png', 'pages.pdf', 'deck.pptx', 'film.mp4', 'logo.png', 'music.wav'].map(file)});
  await call('add_generated', {kind: 'colour', color: '#1d4ed8', color2: '', name: 'blue'});
  await call('add_canva', {url: file('web.html'), name: 'web'});
  await call('sequence_save', {id: null, folder: file('frames'), fps: 10, looped: true, name: 'frames'});
  const {cues} = (await call('get_state')).show.show, cue = (name) => cues.find(({displayName}) => displayName === name);
  const corner = {zoom: 0.3, x: 0.6, y: -0.6};
  await call('multi_save', {id: null, name: 'both', proxy: false,
                            layers: [{cue: cue('photo').id, layout: {}}, {cue: cue('film').id, layout: corner}]});
  await call('update_cue', {cue: {...cue('film'), loopVideo: true}});
  for (const [name, title] of [['lower', {title: 'Anna'}], ['score', {template: 'scoreboard'}]]) {
    await main(`(() => { const title = {...ZunoTitle.DEFAULTS, ...${JSON.stringify(title)}};
      return invoke('title_save', {id: null, name: '${name}', cfg: title, html: ZunoTitle.html(title)}); })()`);
  }
  const items = ['photo', 'film', 'blue'].map((name, i) => ({cue: cue(name).id, duration: 3, transition: ['Fade', 'Cut', 'Wipe'][i]}));
  await call('playlist_set', {playlist: {items, looped: true}});
}

// A camera that streams, one in the network, another screen, a guest, and a voice that never ends, through a plug-in.
async function addLiveInputs(stage, report) {
  const {folder, desktop, call, neighbours} = stage, port = await freePort();
  const ffmpeg = (...words) => new Neighbour(() => spawn('ffmpeg', ['-v', 'error', '-re', ...words], {env: desktop.env, stdio: 'ignore'}));
  neighbours.camera = ffmpeg(...lavfi('color=0xdc00dc:s=640x360:r=25', 'sine=660'), ...h264, '-tune', 'zerolatency', '-g', '25',
                             '-f', 'flv', `rtmp://127.0.0.1:${port}/live/any`);
  neighbours.ndi = new Neighbour(() => sendNdi(folder, 'HALL (Camera 2)', colours.ndi[0]));
  neighbours.voice = ffmpeg(...lavfi('sine=1000'), '-af', 'volume=0.3', '-ac', '2', '-f', 'pulse', '-device', 'room', 'voice');
  await neighbours.ndi.start();
  await call('add_stream', {url: `rtmp://:${port}/live`, name: 'camera'});
  await call('add_stream', {url: 'ndi://HALL (Camera 2)', name: 'ndi'});
  await call('add_stream', {url: 'mix:1', name: 'mix'});
  await neighbours.camera.start();
  await neighbours.voice.start();

  const link = await call('call_create', {room: 'longshowAAAA', key: 'testkeyAAAAAA', name: 'guest', screen: 1});
  const guest = (await call('get_state')).show.show.cues.at(-1);
  await call('update_cue', {cue: {...guest, displayName: 'guest'}});
  stage.invite = async () => {
    stage.guest = await openGuest(desktop, link, {more: ['--headless']});
    const isThere = async () => (await call('call_status', {source: guest.source})).state === 'connected';
    await until(isThere, 'the guest is there', patience).catch(async (problem) => {
      throw new Error(`${problem.message}; his page says "${await stage.guest.says().catch((gone) => gone.message)}"`);
    });
  };
  await stage.invite();

  const [device] = await call('audio_devices');
  const microphone = (await call('audio_input_add', {deviceId: device.id, name: 'Host'})).inputs.at(-1);
  const vst = [{path: path.join(build, 'tests/Gain.vst3'), name: 'Gain', state: '', bypass: false}];
  if (!fs.existsSync(vst[0].path)) return report.note('no plug-in: its stand-in is not built');
  await call('audio_input_fx', {id: microphone.id, fx: {...microphone.fx, vst}, save: true});
}

const idsByName = 'Object.fromEntries(S.show.cues.map((cue) => [cue.displayName, cue.id]))';

// A dialog's contents are made when it is opened first.
export async function openDialogs({main}) {
  const ids = await main(idsByName);
  for (const opener of [...dialogs, ...Object.keys(colours).map((name) => `#cueList .tile[data-id="${ids[name]}"] .tset`)]) {
    await main(`document.querySelector(${JSON.stringify(opener)})?.click()`);
    await pause(200);
    await main(tidy);
  }
}

// Everything is on air once on both screens, in its own window once, and every dialog open once, before anything is counted.
async function warmUp(stage, report) {
  await openDialogs(stage);
  const {zuno, call, main} = stage, ids = await main(idsByName);
  for (const ch of [0, 1]) {
    for (const name of Object.keys(colours)) {
      await call('command', {ch, cmd: 'Take', transition: 'Fade', cueId: ids[name], index: null, position: null}).catch(() => {});
      await zuno.waitFor('main', `S.chans[${ch}].program?.cue.id === '${ids[name]}'`, patience)
        .catch(() => report.fail(`${name} does not come on air on screen ${ch + 1}`));
      await pause(200);
    }
  }
  // Each kind of input needs parts of the browser that its window's page keeps from then on.
  for (const name of [...Object.keys(colours), ...small, 'mix']) {
    await call('input_view_open', {id: ids[name]});
    await pause(1000);
    await call('input_view_close');
  }
}

async function startSending(stage) {
  const {folder, desktop, call, ports} = stage;
  const {config: remote} = await call('remote_get');
  for (const name of ['httpPort', 'tcpPort', 'oscPort']) ports[name] = await freePort();
  await call('remote_set', {config: {...remote, password: null, enabled: true, ...ports}});

  const [rtmp, srt] = [await freePort(), await freePort()];
  stage.receivers = [new Receiver('RTMP', ['-listen', '1', '-i', `rtmp://127.0.0.1:${rtmp}/live/test`], desktop.env),
                     new Receiver('SRT', ['-i', `srt://127.0.0.1:${srt}?mode=listener`], desktop.env)];
  for (const receiver of stage.receivers) await receiver.start();
  const {config} = await call('cast_get');
  config.fps = 25;
  config.recorders.forEach((recorder, i) => {
    Object.assign(recorder, {enabled: i === 0, source: 'pgm:0', folder: path.join(folder, 'recordings')});
    Object.assign(recorder, {namePattern: 'part{part}', splitMinutes: 1});
    Object.assign(recorder.quality, {width: 640, height: 360, fps: 25, videoKbps: 1000, keyframeSecs: 1});
  });
  const destinations = [{name: 'Live', service: 'custom', url: `rtmp://127.0.0.1:${rtmp}/live`, key: 'test'},
                        {name: 'Hall 2', service: 'srt', url: `srt://127.0.0.1:${srt}`}];
  destinations.forEach((one, i) => Object.assign(config.streams[i], {enabled: true, source: 'pgm:0', sameAsRecord: true, ...one}));
  await call('cast_set', {config, clearKeys: null});

  await stage.replay('start');
  await call('cast_record', {on: true});
  stage.recordedSince = Date.now();
  await call('cast_stream', {on: true});
}

export async function openStage(report) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-show-'));
  process.on('exit', () => {
    try { fs.rmSync(folder, {recursive: true, force: true, maxRetries: 5}); } catch { /* someone still writes there */ }
  });
  makeFiles(folder);
  const desktop = await startDesktop({size: '2560x1080', monitors, sound: true});
  // What a process has given back goes to the system at once. The C library would keep as much as was ever needed at one
  // time, and each new record, like two films that start while a third ends, would look like a leak.
  const memory = {MALLOC_MMAP_THRESHOLD_: '65536', MALLOC_TRIM_THRESHOLD_: '131072'};
  const env = {ZUNO_NDI_DLL: path.join(build, 'standin/libndi.so.6'), ZUNO_STANDIN_DIR: folder, ...memory};
  const zuno = await startZuno(desktop, {data: path.join(folder, 'data'), env, program: process.env.ZUNO || path.join(build, 'zuno')});
  const stage = {folder, desktop, zuno, neighbours: {}, receivers: [], ports: {}, trouble: new Set()};
  // The console's page may have died a moment ago: then it comes back.
  stage.main = async (script) => {
    for (const end = Date.now() + 60000; ;) {
      try {
        const gone = pause(15000).then(() => { throw new Error('the page is gone'); });
        return await Promise.race([zuno.evaluate('main', script), gone]);
      } catch (problem) {
        if (Date.now() > end || !/page is gone|no window|not defined|context was destroyed/.test(problem.message)) throw problem;
        await pause(200);
      }
    }
  };
  stage.call = (name, args = {}) => stage.main(`invoke(${JSON.stringify(name)}, ${JSON.stringify(args)})`);
  const nothing = {id: null, secs: null, speed: null, program: null, back: null, angle: null, inputs: null, angles: null};
  stage.replay = (cmd, wish) => stage.call('replay_cmd', {cmd, ...nothing, ...wish});
  stage.close = async () => {
    for (const one of [...Object.values(stage.neighbours), ...stage.receivers]) {
      one.away = true;
      one.stop();
    }
    await stage.guest?.close().catch(() => {});
    await zuno.stop();
    await desktop.stop();
  };
  try {
    await zuno.waitFor('main', 'S.ready && S.engine');
    await stage.main('addOutput(), 0');
    await zuno.waitFor('main', 'S.outputs.length === 2', patience);
    const {outputs} = await stage.call('get_state');
    for (const [ch, monitor] of ['LEFT', 'RIGHT'].entries()) {
      await stage.call('set_output', {ch, settings: {...outputs[ch].settings, monitor}});
    }
    await addInputs(stage);
    await addLiveInputs(stage, report);
    if (report.minutes >= 5) await warmUp(stage, report);
    await startSending(stage);
    return stage;
  } catch (problem) {
    desktop.picture(path.join(report.folder, 'start.png'));
    report.log(zuno);
    await stage.close();
    throw problem;
  }
}
