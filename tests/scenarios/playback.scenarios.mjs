const film = 'video/v1080p30_h264.mp4';

export const steady = {
  playlist: {samples: ['heavy_photo.jpg', film]},
};
export const measuring = {
  video: {args: [film, 'video/v1080p60_h264.mp4'], limit: 300},
  vdelay: {samples: [film]},
};
