import {standIns} from './sends.scenarios.mjs';

const redGreen = 'selftest_red_green.png', photo = 'heavy_photo.jpg', disc = 'selftest_transparent.png';

export const steady = {
  control: {samples: [photo]},
  shortcuts: {samples: [photo, redGreen, disc]},
  script: {samples: [photo]},
  ptz: {env: standIns},
};

export const measuring = {
  triggers2: {samples: [photo, redGreen, disc, 'anim_test.pdf', 'video/v1080p30_h264.mp4']},
};
