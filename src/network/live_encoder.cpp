/*
 * Turns a picture's size and rate into the settings of a live encoder.
 */
#include "network/live_encoder.h"

#include <algorithm>

namespace zuno {

Result<std::unique_ptr<VideoEncoder>> open_live_encoder(Size size, uint32_t fps) {
  VideoEncoderSettings settings;
  settings.width = static_cast<uint32_t>(size.w);
  settings.height = static_cast<uint32_t>(size.h);
  settings.fps = fps;
  // 0.15 bits a pixel, within limits: 1920x1080 at 30 gives 9,331. Large pictures would overflow
  // the product in 32 bits.
  settings.kbps = static_cast<uint32_t>(
      std::clamp<uint64_t>(uint64_t{15} * settings.width * settings.height * fps / 100'000, 2000, 20'000));
  settings.keyframe_secs = 1;
  return open_video_encoder(settings);
}

}  // namespace zuno
