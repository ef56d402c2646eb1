const photo = 'heavy_photo.jpg', redGreen = 'selftest_red_green.png';

export const steady = {
  merge: {samples: [photo]},
  tbar: {samples: [redGreen, photo, 'selftest_transparent.png']},
  stale: {samples: [photo, redGreen, 'video/v1080p30_h264.mp4']},
};

export const measuring = {
  trans: {samples: [photo, redGreen, 'video/stinger.mp4', 'video/stinger2.mp4'], limit: 300},
};
