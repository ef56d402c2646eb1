export const steady = {
  duck: {},
  audio: {samples: ['heavy_photo.jpg']},
  audio2: {samples: ['video/v1080p30_h264.mp4']},
  bus: {},
};
export const measuring = {
  lufs: {},
};
