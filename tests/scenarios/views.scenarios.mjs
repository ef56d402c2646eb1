export const steady = {
  vset: {},
  mv2: {samples: ['selftest_red_green.png', 'heavy_photo.jpg']},
  multiview: {
    folder: 'eval_mv',
    samples: ['heavy_photo.jpg', 'anim_test.pdf', 'selftest_red_green.png', 'video/v1080p30_h264.mp4', 'heavy_60p.pdf',
              'selftest_transparent.png', 'video/v1080p60_h264.mp4', 'selftest_red_green.tiff'],
  },
};
