// Cameras of this computer as replay angles: encoded here, picture by picture, and sent to the program.

import { clamp, when } from '../common/core.js';
import { camerasAtWork, note } from './local-cameras.js';

let MOST_WAITING = 3;  // pictures; what the encoder does not get through is left out

async function encoderConfig({ width, height, fps }) {
  const config = {
    codec: 'avc1.640033', width, height, framerate: fps, bitrate: width * height > 1_300_000 ? 8_000_000 : 5_000_000,
    avc: { format: 'annexb' }, latencyMode: 'realtime', hardwareAcceleration: 'prefer-hardware',
  };
  const answer = await VideoEncoder.isConfigSupported(config).catch(() => null);
  return answer?.supported ? config : { ...config, codec: 'avc1.42E033', hardwareAcceleration: 'no-preference' };
}

function send(id, chunk) {
  const bytes = new Uint8Array(chunk.byteLength);
  chunk.copyTo(bytes);
  const headers = {
    'x-id': id, 'x-ts': String(Math.round(chunk.timestamp)), 'x-key': chunk.type === 'key' ? '1' : '0',
  };
  invoke('replay_cam_frame', bytes, { headers }).catch(() => {});
}

async function encode(id, track, encoder) {
  const settings = track.getSettings(), fps = clamp(Math.round(settings.frameRate || 30), 10, 60);
  const reader = new MediaStreamTrackProcessor({ track }).readable.getReader();
  encoder.configure(await encoderConfig({ width: settings.width & ~1, height: settings.height & ~1, fps }));
  for (let count = 0; ;) {
    const { value: picture, done } = await reader.read();
    if (done) return;
    if (encoder.state === 'configured' && encoder.encodeQueueSize <= MOST_WAITING) {
      encoder.encode(picture, { keyFrame: count++ % fps === 0 });
    }
    picture.close();
  }
}

function sendPictures(id, stream) {
  if (!window.VideoEncoder || !window.MediaStreamTrackProcessor) return void note('WebCodecs is not available');
  const track = stream.getVideoTracks()[0].clone(), failed = error => note(`Replay camera ${id}: ${error}`);
  const encoder = new VideoEncoder({ output: chunk => send(id, chunk), error: failed });
  encode(id, track, encoder).catch(error => encoder.state !== 'closed' && failed(error));
  return () => {
    track.stop();  // the reader comes to its end
    if (encoder.state !== 'closed') encoder.close();
  };
}

let cameras = camerasAtWork({ begin: sendPictures, silent: 'Replay camera did not open' });

when('start', () => listen('replay-cams', ({ ids }) => {
  cameras.keep(ids);
  cameras.start(ids);
}));
when('ready', () => invoke('replay_cams').catch(() => {}));
