export const scenarios = {
  duck: {},
  lufs: {},
  audio: {samples: ['heavy_photo.jpg']},
  bus: {},
};
export const steady = ['duck', 'audio', 'bus'];
