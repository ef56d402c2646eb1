const film = 'video/v1080p30_h264.mp4';

export const steady = {
  replay: {samples: [film]},
  replay2: {samples: [film]},
  replay3: {samples: [film], env: {ZUNO_FAKE_CAM: '1'}},
};
export const measuring = {
  camreplay: {samples: [film]},  // counts the pictures of a captured window
};
