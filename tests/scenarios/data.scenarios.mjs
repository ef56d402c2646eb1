const photo = 'heavy_photo.jpg';

export const steady = {
  data: {},
  seq: {samples: [photo]},
  social: {samples: [photo]},
};
