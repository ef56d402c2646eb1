export const steady = {
  vset: {},
  mv2: {samples: ['selftest_red_green.png', 'heavy_photo.jpg']},
};
