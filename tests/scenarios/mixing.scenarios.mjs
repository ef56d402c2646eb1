export const steady = {
  mix: {samples: ['heavy_photo.jpg']},
  mixin: {samples: ['selftest_red_green.png']},
  virtual: {env: {ZUNO_FAKE_CAM: '1'}},
};
