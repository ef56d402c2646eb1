const redGreen = 'selftest_red_green.png', photo = 'heavy_photo.jpg';

export const steady = {
  remote: {samples: [redGreen, photo, 'selftest_transparent.png']},
  companion: {samples: [photo]},
  osc: {samples: [photo, redGreen]},
};
