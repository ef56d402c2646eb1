const redGreen = 'selftest_red_green.png', disc = 'selftest_transparent.png';

export const steady = {
  ovl: {samples: [redGreen, disc]},
  ovllayers: {samples: [redGreen, 'heavy_photo.jpg', disc]},
  ofx: {},
};
