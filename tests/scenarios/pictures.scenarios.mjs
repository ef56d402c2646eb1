const redGreen = 'selftest_red_green.png', film = 'video/v1080p30_h264.mp4';

export const steady = {
  lut: {samples: [redGreen]},
  effects: {samples: [redGreen]},
  luma: {samples: [redGreen]},
  ilayers: {samples: [film, redGreen]},
  layout: {samples: ['heavy_photo.jpg', redGreen, film]},
  video2: {samples: [redGreen, 'video/v360p30_h264.mp4']},
};
