import {spawn, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';

const photo = 'heavy_photo.jpg', film = 'video/v1080p30_h264.mp4';

// How loud a tone is in one sound track of a file, in dB.
function loudness(file, track, tone) {
  const only = `bandpass=f=${tone}:width_type=h:w=30`;
  const {stderr} = spawnSync('ffmpeg', ['-nostdin', '-i', file, '-map', `0:a:${track}`, '-af', `${only},${only},volumedetect`, '-f', 'null', '-'],
                             {encoding: 'utf8'});
  return Number(/mean_volume: (\S+) dB/.exec(stderr)?.[1] ?? -99);
}

// A tone at the microphone; the film on Program has another one. The mix holds both, each track its own alone.
async function microphone(folder, {env}) {
  const tone = spawn('sh', ['-c', 'ffmpeg -v error -f lavfi -i "sine=1500:r=48000" -ac 2 -f s16le - | exec pacat --device=room --rate=48000 --format=s16le'],
                     {env, stdio: 'ignore', detached: true});
  return {end() {
    process.kill(-tone.pid, 'SIGKILL');
    const evidence = path.join(folder, 'poc/evidence/eval_mtrack'), file = fs.readdirSync(evidence).find((name) => name.startsWith('MT_'));
    if (!file) return 'no recording';
    const heard = [0, 1, 2].map((track) => [440, 1500].map((hertz) => loudness(path.join(evidence, file), track, hertz)));
    const right = [[true, true], [false, true], [true, false]].every((tones, track) =>
      tones.every((there, i) => there ? heard[track][i] > -45 : heard[track][i] < -55));
    return right ? '' : `Program's tone and the microphone's in the mix, the track of the microphones and that of Program, in dB: ${JSON.stringify(heard)}`;
  }};
}

export const steady = {
  hevc: {samples: [film]},
  multiq: {samples: [photo]},
  clean: {},
  mtrack: {samples: ['video/v360p30_h264.mp4'], beside: microphone},
  vertical: {samples: ['selftest_red_green.png']},
};

export const measuring = {
  vsrc: {samples: ['selftest_red_green.png']},
  mkv: {samples: [film]},
  avi: {samples: [film]},
  prores: {samples: [film], env: {ZUNO_REF_FFMPEG: 'ffmpeg'}},
};
