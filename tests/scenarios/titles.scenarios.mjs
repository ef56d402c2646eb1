const photo = 'heavy_photo.jpg';

export const steady = {
  titles: {samples: [photo]},
  designer: {samples: [photo]},
  kf: {},
  vtime: {samples: ['video/v1080p30_h264.mp4']},
  score: {samples: [photo]},
};
