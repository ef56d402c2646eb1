const photo = 'heavy_photo.jpg', film = 'video/v1080p30_h264.mp4';

export const steady = {
  hevc: {samples: [film]},
  multiq: {samples: [photo]},
  clean: {},
  vsrc: {samples: ['selftest_red_green.png']},
  mtrack: {samples: [photo]},
};

export const measuring = {
  mkv: {samples: [film]},
  avi: {samples: [film]},
  prores: {samples: [film], env: {ZUNO_REF_FFMPEG: 'ffmpeg'}},
};
