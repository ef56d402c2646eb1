const film = 'video/v1080p30_h264.mp4';

export const steady = {
  probe: {},
  'probe-hevc': {folder: 'eval_probe'},
  marks: {samples: [film, 'selftest_red_green.png']},
  vfade: {args: [film, 'video/v1080p60_h264.mp4']},
};

export const measuring = {
  play: {args: [film]},
  vconv: {args: ['video/v1080p30_hevc.mp4'], limit: 300},
};
