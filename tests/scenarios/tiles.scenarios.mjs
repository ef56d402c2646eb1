export const steady = {
  tiles: {samples: ['heavy_photo.jpg', 'video/v1080p30_h264.mp4']},
};
