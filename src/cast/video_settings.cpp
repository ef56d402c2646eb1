/*
 * Brings ordered picture and encoder settings within common limits, and turns them into the
 * encoder's own form and into a label. encoder_settings copies the values unchecked, so
 * clamp_video_settings has to come first.
 */
#include "cast/video_settings.h"

#include <fmt/format.h>

#include <algorithm>

#include "cast/prores_encoder.h"

namespace zuno {

// Sizes are made even because NV12 keeps one colour sample for two pixels each way. The limits are
// even themselves, so rounding down cannot leave the range: a width of 1921 becomes 1920, and 100
// becomes 320.
PictureRequest clamp_picture(PictureRequest picture) {
  picture.width = std::clamp(picture.width, 320u, 3840u) & ~1u;
  picture.height = std::clamp(picture.height, 240u, 2160u) & ~1u;
  return picture;
}

VideoEncodeSettings clamp_video_settings(VideoEncodeSettings settings, uint32_t engine_fps) {
  const PictureRequest picture = clamp_picture(settings.picture());
  settings.width = picture.width;
  settings.height = picture.height;
  // 0 takes the engine's rate, and a higher one is lowered to it: 60 with an engine at 30 gives
  // 30.
  if (settings.fps == 0 || settings.fps > engine_fps) settings.fps = engine_fps;
  settings.video_kbps = std::clamp(settings.video_kbps, 300u, 60'000u);
  settings.audio_kbps = std::clamp(settings.audio_kbps, 64u, 320u);
  settings.keyframe_secs = std::clamp(settings.keyframe_secs, 1u, 10u);
  return settings;
}

VideoEncoderSettings encoder_settings(const VideoEncodeSettings& settings) {
  return {.width = settings.width,
          .height = settings.height,
          .fps = settings.fps,
          .kbps = settings.video_kbps,
          .keyframe_secs = settings.keyframe_secs,
          .profile = settings.profile,
          .device = settings.device,
          .vbr = settings.vbr,
          .hevc = settings.hevc,
          .in_time = true};
}

// MJPEG is tested before ProRes, and neither shows a bit rate. Otherwise height 1080, 30 fps and
// 6000 kbps give "1080p30 6.0 Mbps".
std::string format_video_label(const VideoEncodeSettings& settings) {
  std::string size = fmt::format("{}p{}", settings.height, settings.fps);
  if (settings.mjpeg) return size + " MJPEG";
  if (settings.prores != ProResProfile::None) return fmt::format("{} {}", size, prores_name(settings.prores));
  return fmt::format("{} {:.1f} Mbps{}", size, static_cast<float>(settings.video_kbps) / 1000, settings.hevc ? " HEVC" : "");
}

}  // namespace zuno
