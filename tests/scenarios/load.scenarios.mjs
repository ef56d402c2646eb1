// Copies of four 4K films may take ten minutes; ZUNO_PERF_NOPROXY=1 leaves them out.
export const measuring = {
  perf: {samples: ['v1080p30_h264', 'v1080p60_h264', 'v4k30_h264', 'v4k60_h264', 'v4k30_hevc'].map((name) => `video/${name}.mp4`), limit: 1200},
};
