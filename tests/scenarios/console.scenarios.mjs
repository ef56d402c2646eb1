const photo = 'heavy_photo.jpg', redGreen = 'selftest_red_green.png', disc = 'selftest_transparent.png';
const film = 'video/v1080p30_h264.mp4';

export const steady = {
  ui: {samples: [photo, 'anim_test.pdf', redGreen, film, 'heavy_60p.pdf', disc, 'video/v1080p60_h264.mp4', 'selftest_red_green.tiff'],
       env: {ZUNO_FAKE_CAM: '1'}},
  general: {samples: [photo, film, redGreen]},
  fsescape: {},
  hotplug: {},
  list: {samples: [photo, redGreen, disc]},
  multi: {samples: [photo, redGreen, film]},
  quit: {args: [redGreen]},
};
