export const steady = {
  netin: {limit: 200},
  'netin-hevc': {option: '--eval-netin', folder: 'eval_netin', env: {ZUNO_NETIN_HEVC: '1'}, limit: 240},
  rtmpin: {},
  cam: {args: ['fake_device_0'], env: {ZUNO_FAKE_CAM: '1'}},
};
