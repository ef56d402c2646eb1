const env = {ZUNO_REMOTE_BIND: '127.0.0.1'};  // their remote control has no password

export const steady = {
  gt: {samples: ['selftest_red_green.png', 'heavy_photo.jpg'], env},
  gt2: {env},
  gt3: {},
};
