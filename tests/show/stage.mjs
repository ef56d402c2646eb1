// The hall of the long show: a desktop with two monitors for the audience, the program, an input of every kind, and the
// other programs that send to it and receive from it. Every input has a colour by which its picture is known again.
import {execFileSync, spawn} from 'node:child_process';
import fs from 'node:fs';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';
import {fileURLToPath} from 'node:url';
import {openGuest} from '../e2e/guest.mjs';
import {writePdf} from '../e2e/pdf.mjs';
import {freePort, startDesktop, startZuno, until} from '../e2e/zuno.mjs';
import {pause} from './floor.mjs';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../..');
const build = path.join(root, 'build/release');
const monitors = [['DESK', 0, 1280, 1080], ['LEFT', 1280, 640, 360], ['RIGHT', 1920, 640, 360]].map(([name, x, w, h]) => ({name, x, y: 0, w, h}));
const patience = 120000;

// The colours of an input: of each page, or of all. The browser's made-up camera is green with a little yellow.
export const colours = {
  photo: [[220, 0, 0]], film: [[220, 220, 0]], blue: [[29, 78, 216]], web: [[220, 110, 0]], camera: [[220, 0, 220]], ndi: [[220, 110, 110]],
  frames: [[0, 110, 110]], both: [[220, 0, 0]], guest: [[0, 180, 0]],
  pages: [[0, 0, 220], [0, 220, 220], [110, 0, 220], [0, 0, 110]],
  deck: [[0x20, 0x38, 0x64], [0x70, 0x30, 0xa0], [0x38, 0x57, 0x23], [0x83, 0x3c, 0x0b]],
};
// These leave most of the picture free when they lie over it.
export const small = ['logo', 'lower', 'music'];
// What opens the console's dialogs, and what closes them.
export const dialogs = ['#btnRecSet', '#btnStreamSet', '#btnNdiSet', '[data-act=settings]', '#btnPlaylist', '#btnReplay', '#ovlFx', '#addInput', '#btnLog', '#btnFsMenu'];
export const tidy = `document.querySelectorAll('dialog[open]').forEach((dialog) => dialog.close('cancel')); closeCueMenu(); toggleFullscreenMenu(false);
  if (!document.getElementById('logDrawer').hidden) toggleLog(); 0`;

const css = ([red, green, blue]) => `rgb(${red},${green},${blue})`;

function makeFiles(folder) {
  const file = (name) => path.join(folder, name);
  const convert = (...words) => execFileSync('convert', words);
  const ffmpeg = (...words) => execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', ...words]);
  convert('-size', '1280x720', `xc:${css(colours.photo[0])}`, file('photo.png'));
  convert('-size', '640x360', 'xc:none', '-fill', 'white', '-draw', 'rectangle 520,280 620,340', `PNG32:${file('logo.png')}`);
  ffmpeg('-i', `color=0xdcdc00:s=640x360:r=25:d=60`, '-f', 'lavfi', '-i', 'testsrc2=s=160x90:r=25:d=60', '-f', 'lavfi', '-i', 'sine=440:d=60',
         '-filter_complex', '[0][1]overlay=440:230', '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac', file('film.mp4'));
  ffmpeg('-i', 'sine=880:d=60', file('music.wav'));
  fs.mkdirSync(file('frames'));
  for (let i = 0; i < 10; ++i) {
    convert('-size', '640x360', `xc:${css(colours.frames[0])}`, '-fill', 'white', '-draw', `rectangle ${i * 50},300 ${i * 50 + 40},340`, file(`frames/${i}.png`));
  }
  writePdf(file('pages.pdf'), colours.pages);
  execFileSync(path.join(root, 'tests/samples/make-deck'), [file('deck.pptx')]);
  fs.writeFileSync(file('web.html'), `<body style="background:${css(colours.web[0])}"><style>@keyframes turn { to { rotate: 360deg } }
    div { position: fixed; right: 9%; bottom: 12%; width: 9vw; height: 9vw; background: white; animation: turn 3s linear infinite }</style><div></div>`);
}

// Something that runs beside the program, breaks off and comes back.
class Neighbour {
  constructor(start) { this.begin = start; }
  async start() { this.child = await this.begin(); }
  stop() { this.child?.kill('SIGKILL'); }
}

// What a receiver sees, five small pictures a second.
class Receiver extends Neighbour {
  constructor(name, address, env) {
    const [width, height] = [64, 36];
    super(() => {
      const child = spawn('ffmpeg', ['-v', 'error', '-fflags', 'nobuffer', ...address, '-an', '-vf', `fps=5,scale=${width}:${height}:flags=area`,
                                     '-f', 'rawvideo', '-pix_fmt', 'rgb24', 'pipe:1'], {env, stdio: ['ignore', 'pipe', 'ignore']});
      let rest = Buffer.alloc(0);
      child.stdout.on('data', (bytes) => {
        rest = Buffer.concat([rest, bytes]);
        const size = width * height * 3, whole = Math.floor(rest.length / size);
        if (!whole) return;
        this.picture = rest.subarray((whole - 1) * size, whole * size);
        this.pictures += whole;
        this.at = Date.now();
        rest = Buffer.from(rest.subarray(whole * size));
      });
      // A break ends it; whoever watches the stream opens it again.
      child.on('exit', () => { if (!this.away && this.child === child) setTimeout(() => this.away || this.start(), 500); });
      return child;
    });
    Object.assign(this, {name, pictures: 0, away: false});
  }
  // In parts of the picture's width and height.
  colour(x, y) {
    const at = (Math.floor(y * 36) * 64 + Math.floor(x * 64)) * 3;
    return this.picture ? [...this.picture.subarray(at, at + 3)] : null;
  }
  async leave() { this.away = true; this.stop(); }
  async comeBack() { this.away = false; await this.start(); }
  stop() { this.child?.kill('SIGKILL'); }
}

// A source in the network, as the stand-in library of tests/devices sends it: a head and an NV12 picture, again and again.
function sendNdi(folder, name, [red, green, blue]) {
  const [width, height] = [320, 180], head = Buffer.alloc(48), luma = 0.183 * red + 0.614 * green + 0.062 * blue + 16;
  head[0] = 1;
  [width, height, 25, 1].forEach((value, i) => head.writeInt32LE(value, 4 + 4 * i));
  const chroma = [128 + (blue - 1.164 * (luma - 16)) / 2.112, 128 + (red - 1.164 * (luma - 16)) / 1.793].map(Math.round);
  const pixels = Buffer.concat([Buffer.alloc(width * height, Math.round(luma)), Buffer.alloc(width * height / 2, Buffer.from(chroma))]);
  head.writeBigUInt64LE(BigInt(pixels.length), 40);
  const links = new Set(), file = path.join(folder, `ndi.${name}`);
  fs.rmSync(file, {force: true});
  const server = net.createServer((link) => {
    links.add(link);
    link.on('error', () => {}).on('close', () => links.delete(link));
  }).listen(file);
  const timer = setInterval(() => {
    head.writeBigInt64LE(BigInt(Date.now()) * 10000n, 32);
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

export async function openStage(report) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-show-')), file = (name) => path.join(folder, name);
  process.on('exit', () => fs.rmSync(folder, {recursive: true, force: true, maxRetries: 5}));
  makeFiles(folder);
  fs.mkdirSync(file('recordings'));
  const desktop = await startDesktop({size: '2560x1080', monitors, sound: true});
  const standin = path.join(build, 'standin/libndi.so.6');
  const env = {ZUNO_NDI_DLL: standin, ZUNO_STANDIN_DIR: folder};
  const zuno = await startZuno(desktop, {data: file('data'), env, program: process.env.ZUNO || path.join(build, 'zuno')});
  const stage = {folder, desktop, zuno, neighbours: {}, receivers: [], ports: {}};
  // The console's page may have died a moment ago: then it comes back.
  stage.main = async (script) => {
    for (const end = Date.now() + 60000; ;) {
      try {
        return await Promise.race([zuno.evaluate('main', script), pause(15000).then(() => { throw new Error('the page is gone'); })]);
      } catch (problem) {
        if (Date.now() > end || !/page is gone|no window|not defined|context was destroyed/.test(problem.message)) throw problem;
        await pause(200);
      }
    }
  };
  const call = stage.call = (name, args = {}) => stage.main(`invoke(${JSON.stringify(name)}, ${JSON.stringify(args)})`);
  stage.replay = (cmd, wish) =>
    call('replay_cmd', {cmd, id: null, secs: null, speed: null, program: null, back: null, angle: null, inputs: null, angles: null, ...wish});
  stage.close = async () => {
    for (const one of [...Object.values(stage.neighbours), ...stage.receivers]) one.away = true, one.stop();
    await stage.guest?.close().catch(() => {});
    await zuno.stop();
    await desktop.stop();
  };
  const run = (program, words) => new Neighbour(() => spawn(program, words, {env: desktop.env, stdio: 'ignore'}));
  const last = async (name) => {
    const cue = (await call('get_state')).show.show.cues.at(-1);
    if (cue.displayName !== name) await call('update_cue', {cue: {...cue, displayName: name}});
    return cue.id;
  };
  try {
    await zuno.waitFor('main', 'S.ready && S.engine');
    await zuno.evaluate('main', 'addOutput(), 0');
    await zuno.waitFor('main', 'S.outputs.length === 2', patience);
    const {outputs} = await call('get_state');
    for (const [ch, monitor] of ['LEFT', 'RIGHT'].entries()) await call('set_output', {ch, settings: {...outputs[ch].settings, monitor}});

    await call('add_sources', {paths: ['photo.png', 'pages.pdf', 'deck.pptx', 'film.mp4', 'logo.png', 'music.wav'].map(file)});
    await call('add_generated', {kind: 'colour', color: '#1d4ed8', color2: '', name: 'blue'});
    await call('add_canva', {url: file('web.html'), name: 'web'});
    await call('sequence_save', {id: null, folder: file('frames'), fps: 10, looped: true, name: 'frames'});
    const {cues} = (await call('get_state')).show.show, id = (name) => cues.find((cue) => cue.displayName === name).id;
    await call('multi_save', {id: null, name: 'both', proxy: false, layers: [{cue: id('photo'), layout: {}}, {cue: id('film'), layout: {zoom: 0.3, x: 0.6, y: -0.6}}]});
    await call('update_cue', {cue: {...cues.find((cue) => cue.displayName === 'film'), loopVideo: true}});
    for (const [name, title] of [['lower', {title: 'Anna'}], ['score', {template: 'scoreboard'}]]) {
      await zuno.evaluate('main', `(() => { const title = {...ZunoTitle.DEFAULTS, ...${JSON.stringify(title)}};
        return invoke('title_save', {id: null, name: '${name}', cfg: title, html: ZunoTitle.html(title)}); })()`);
    }

    const camera = await freePort();
    await call('add_stream', {url: `rtmp://:${camera}/live`, name: 'camera'});
    stage.neighbours.camera = run('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', 'color=0xdc00dc:s=640x360:r=25', '-f', 'lavfi', '-i', 'sine=660', '-c:v', 'libx264',
      '-preset', 'ultrafast', '-tune', 'zerolatency', '-pix_fmt', 'yuv420p', '-g', '25', '-c:a', 'aac', '-f', 'flv', `rtmp://127.0.0.1:${camera}/live/any`]);
    stage.neighbours.ndi = new Neighbour(() => sendNdi(folder, 'HALL (Camera 2)', colours.ndi[0]));
    await stage.neighbours.ndi.start();
    await call('add_stream', {url: 'ndi://HALL (Camera 2)', name: 'ndi'});
    await call('add_stream', {url: 'mix:1', name: 'mix'});
    await zuno.waitFor('main', `S.show.cues.some((cue) => cue.displayName === 'mix')`);
    await stage.neighbours.camera.start();

    stage.link = await call('call_create', {room: 'longshowAAAA', key: 'testkeyAAAAAA', name: 'guest', screen: 1});
    await last('guest');
    const {source} = (await call('get_state')).show.show.cues.at(-1);
    stage.invite = async () => {
      stage.guest = await openGuest(desktop, stage.link, {more: ['--headless']});
      await until(async () => (await call('call_status', {source})).state === 'connected', 'the guest is there', patience).catch(async (problem) => {
        throw new Error(`${problem.message}; his page says "${await stage.guest.says().catch((gone) => gone.message)}"`);
      });
    };
    await stage.invite();

    // A voice that never ends, through a plug-in.
    stage.neighbours.voice = run('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', 'sine=1000', '-af', 'volume=0.3', '-ac', '2', '-f', 'pulse', '-device', 'room', 'voice']);
    await stage.neighbours.voice.start();
    const [device] = await call('audio_devices');
    const microphone = (await call('audio_input_add', {deviceId: device.id, name: 'Host'})).inputs.at(-1);
    const plugin = path.join(build, 'tests/Gain.vst3');
    if (fs.existsSync(plugin)) {
      await call('audio_input_fx', {id: microphone.id, fx: {...microphone.fx, vst: [{path: plugin, name: 'Gain', state: '', bypass: false}]}, save: true});
    } else {
      report.note('no plug-in: its stand-in is not built');
    }

    const remote = (await call('remote_get')).config;
    for (const name of ['httpPort', 'tcpPort', 'oscPort']) stage.ports[name] = await freePort();
    await call('remote_set', {config: {...remote, password: null, enabled: true, ...stage.ports}});

    const [rtmp, srt] = [await freePort(), await freePort()];
    stage.receivers = [new Receiver('RTMP', ['-listen', '1', '-i', `rtmp://127.0.0.1:${rtmp}/live/test`], desktop.env),
                       new Receiver('SRT', ['-i', `srt://127.0.0.1:${srt}?mode=listener`], desktop.env)];
    for (const receiver of stage.receivers) await receiver.start();
    const {config} = await call('cast_get'), quality = {width: 640, height: 360, fps: 25, videoKbps: 1000, keyframeSecs: 1};
    config.fps = 25;
    config.recorders.forEach((recorder, i) => {
      Object.assign(recorder, {enabled: i === 0, folder: file('recordings'), source: 'pgm:0', namePattern: 'part{part}', splitMinutes: 1});
      Object.assign(recorder.quality, quality);
    });
    [['Live', 'custom', `rtmp://127.0.0.1:${rtmp}/live`, 'test'], ['Hall 2', 'srt', `srt://127.0.0.1:${srt}`, '']].forEach(([name, service, url, key], i) => {
      Object.assign(config.streams[i], {enabled: true, name, service, url, key, source: 'pgm:0', sameAsRecord: true});
    });
    await call('cast_set', {config, clearKeys: null});
    const items = ['photo', 'film', 'blue'].map((name, i) => ({cue: id(name), duration: 3, transition: ['Fade', 'Cut', 'Wipe'][i]}));
    await call('playlist_set', {playlist: {items, looped: true}});

    const ids = await stage.main('Object.fromEntries(S.show.cues.map((cue) => [cue.displayName, cue.id]))');
    // Everything has been on air once on both screens, and every dialog open, before anything is counted.
    for (const opener of [...dialogs, ...Object.keys(colours).map((name) => `#cueList .tile[data-id="${ids[name]}"] .tset`)]) {
      await stage.main(`document.querySelector(${JSON.stringify(opener)})?.click()`);
      await pause(200);
      await stage.main(tidy);
    }
    for (const ch of [0, 1]) {
      for (const name of Object.keys(colours)) {
        const cue = ids[name];
        await call('select_preview', {ch, id: cue, index: null});
        await zuno.waitFor('main', `S.chans[${ch}].preview?.cue.id === '${cue}' && S.chans[${ch}].preview.info.state === 'Ready'`, patience);
        await pause(200);
        await call('command', {ch, cmd: 'Take', transition: 'Fade'});
        await zuno.waitFor('main', `S.chans[${ch}].program?.cue.id === '${cue}'`, patience);
      }
    }
    await stage.replay('start');
    await call('cast_record', {on: true});
    stage.recordedSince = Date.now();
    await call('cast_stream', {on: true});
    return stage;
  } catch (problem) {
    desktop.picture(path.join(report.folder, 'start.png'));
    report.log(zuno);
    await stage.close();
    throw problem;
  }
}
