export const steady = {
  call2: {samples: ['selftest_red_green.png'], env: {ZUNO_FAKE_CAM: '1'}},
  call: {},
};
