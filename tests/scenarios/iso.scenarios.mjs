export const steady = {
  iso: {env: {ZUNO_FAKE_CAM: '1'}},
};
