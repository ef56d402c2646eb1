import {spawn, spawnSync} from 'node:child_process';
import path from 'node:path';
import {freePort} from '../e2e/zuno.mjs';

const film = 'video/v1080p30_h264.mp4';

// Receivers that are no programs of ours, and what they have to say at the end.
async function receivers(folder) {
  const [rtmp, srt] = [`rtmp://127.0.0.1:${await freePort()}/live/test`, `srt://127.0.0.1:${await freePort()}`];
  const files = {[path.join(folder, 'rtmp.mkv')]: ['-listen', '1', '-i', rtmp],
                 [path.join(folder, 'srt.mkv')]: ['-i', srt + '?mode=listener&passphrase=correct-horse']};
  const running = Object.entries(files).map(([file, input]) =>
    spawn('ffmpeg', ['-v', 'error', ...input, '-c', 'copy', '-y', file], {stdio: 'ignore'}));
  return {
    args: [rtmp, srt],
    end() {
      running.forEach((program) => program.kill('SIGKILL'));
      return Object.keys(files).flatMap((file) => {
        const {stdout, stderr} = spawnSync('ffprobe', ['-v', 'error', '-show_entries', 'packet=pts_time', '-select_streams',
                                                       'v', '-of', 'csv=p=0', file], {encoding: 'utf8'});
        const pictures = stdout.split('\n').length;
        return pictures > 60 ? [] : [`${path.basename(file)} holds ${pictures} pictures ${stderr}`];
      }).join(', ');
    },
  };
}

export const steady = {
  cast: {samples: ['selftest_red_green.png'], beside: receivers, env: {ZUNO_EVAL_SRT_PASS: 'correct-horse'}},
};

export const measuring = {
  castdlg: {},
  netdrop: {samples: [film], limit: 300},
};
