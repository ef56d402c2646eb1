// Cameras of this computer that are recorded (ISO): encoded here, with their microphones, and sent to the program in
// pieces of a second, so that a crash costs no more than one.

import { when } from '../common/core.js';
import { camerasAtWork, microphones, note } from './local-cameras.js';

let PIECE_MS = 1000, LOOK_MS = 1000;
let FORMATS = [
  'video/webm;codecs=h264,opus', 'video/webm;codecs=h264', 'video/webm;codecs=vp9,opus', 'video/webm;codecs=vp9',
  'video/webm;codecs=vp8,opus', 'video/webm', 'video/mp4;codecs=avc1,mp4a.40.2', 'video/mp4',
];

// The system's name for a device may be longer or shorter than the stored one.
async function findSoundDevice(name) {
  const named = await microphones();
  return named.find(device => device.label === name) ??
    named.find(device => device.label.includes(name) || name.includes(device.label));
}

// A tone in place of a device, for trying things out; nobody hears it.
function toneStream() {
  const context = new AudioContext(), tone = context.createOscillator(), out = context.createMediaStreamDestination();
  tone.connect(out);
  tone.start();
  return out.stream;
}

async function openSound(name) {
  if (!name) return null;
  if (name === '__tone__') return toneStream();
  const device = await findSoundDevice(name);
  if (!device) throw 'device not found: ' + name;
  const asItIs = { echoCancellation: false, noiseSuppression: false, autoGainControl: false, channelCount: 2 };
  return navigator.mediaDevices.getUserMedia({ audio: { deviceId: { exact: device.deviceId }, ...asItIs } });
}

// In their order: each waits for the one before.
let lastSent = new Map();  // camera -> promise
function send(id, extension, piece, begin = false) {
  const sent = (lastSent.get(id) ?? Promise.resolve()).then(async () => {
    const bytes = new Uint8Array(piece ? await piece.arrayBuffer() : 0);
    await invoke('iso_chunk', bytes, {
      headers: { 'x-id': id, 'x-ext': extension, 'x-begin': begin ? '1' : '0' },
    });
  }).catch(error => note('ISO chunk: ' + error));
  lastSent.set(id, sent);
  return sent;
}

function startRecorder(id, pictures, sound) {
  const stream = new MediaStream([...pictures.getVideoTracks(), ...sound?.getAudioTracks() ?? []]);
  const fits = type => (sound || !/opus|mp4a/.test(type)) && MediaRecorder.isTypeSupported(type);
  const { width, height } = pictures.getVideoTracks()[0].getSettings();
  const recorder = new MediaRecorder(stream, {
    mimeType: FORMATS.find(fits),
    videoBitsPerSecond: width * height > 1_300_000 ? 10_000_000 : 6_000_000,
    audioBitsPerSecond: 192_000,
  });
  const extension = recorder.mimeType.startsWith('video/mp4') ? 'mp4' : 'webm';
  let begin = true;
  recorder.ondataavailable = ({ data }) => {
    if (data.size) send(id, extension, data, begin);
    begin &&= !data.size;
  };
  recorder.start(PIECE_MS);
  note('ISO camera format: ' + recorder.mimeType + (sound ? ' + sound' : ''));
  return recorder;
}

async function endRecorder(recorder) {
  if (recorder.state === 'inactive') return;
  const stopped = new Promise(done => recorder.addEventListener('stop', done, { once: true }));
  recorder.stop();
  await stopped;
}

function record(id, pictures, { audio }) {
  let ended = false, wake = null, sound = null;
  const films = async () => {
    sound = await openSound(audio).catch(error => void note('ISO: sound: ' + error));
    while (!ended) {
      const recorder = startRecorder(id, pictures, sound);
      let next = null;
      while (!ended && !next) {
        await new Promise(done => setTimeout(wake = done, LOOK_MS));
        if (ended || !audio) continue;
        // The browser may end the sound of a microphone that was pulled out only when it is asked for its devices.
        await navigator.mediaDevices.enumerateDevices().catch(() => {});
        // It is back, or comes later than its camera: another film begins with it.
        if (!ended && !sound?.active) next = await openSound(audio).catch(() => null);
      }
      await endRecorder(recorder);
      sound = next ?? sound;
    }
  };
  const done = films()
    .catch(error => note('ISO camera ' + id + ': ' + error))
    .then(() => { for (const track of sound?.getTracks() ?? []) track.stop(); });
  return () => {
    ended = true;
    wake?.();
    return done;
  };
}

let cameras = camerasAtWork({
  begin: record,
  ended: id => send(id, 'webm', null),  // an empty piece is the last: the program waits for it
  silent: 'ISO: camera did not open',
  describe: id => invoke('iso_cam', { id }),  // also when its show was closed
});

when('start', () => listen('iso', ({ on, cams }) => {
  if (on) cameras.start(cams);
  else cameras.keep([]);
}));
when('ready', () => invoke('iso_cams').catch(() => {}));
