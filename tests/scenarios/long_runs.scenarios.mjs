// The shortest forms. ZUNO_LIVE_MIN and ZUNO_SOAK_MIN make them longer.
const {ZUNO_LIVE_MIN = '2', ZUNO_SOAK_MIN = '2'} = process.env;
const photo = 'heavy_photo.jpg', film = 'video/v1080p30_h264.mp4', limit = (minutes) => 300 + Number(minutes) * 70;

export const measuring = {
  live: {samples: [photo, film, 'anim_test.pdf', 'anim_test.pptx'], env: {ZUNO_LIVE_MIN}, limit: limit(ZUNO_LIVE_MIN)},
  soak: {samples: [photo, film], env: {ZUNO_SOAK_MIN}, limit: limit(ZUNO_SOAK_MIN)},
};
