const photo = 'heavy_photo.jpg';

export const steady = {
  titles: {samples: [photo]},
  designer: {samples: [photo]},
  score: {samples: [photo]},
};

export const measuring = {
  kf: {},
  vtime: {samples: ['video/v1080p30_h264.mp4']},
};
