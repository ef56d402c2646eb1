#pragma once

#include <compare>
#include <cstdint>
#include <string>

#include "containers/container_writer.h"
#include "platform/video_encoder.h"

namespace zuno {

// One picture of a source, as a pipeline asks for it. The source is a text such as "pgm:0" (capture_sources.h).
struct PictureRequest {
  std::string source;
  uint32_t width = 0, height = 0;
  auto operator<=>(const PictureRequest&) const = default;
};

// One encoding as a pipeline asks for it. Pipelines that ask for the same share one encoder.
struct VideoEncodeSettings {
  std::string source;
  uint32_t width = 1920, height = 1080;
  uint32_t fps = 30;
  uint32_t video_kbps = 6000, audio_kbps = 160;
  uint32_t keyframe_secs = 2;
  VideoProfile profile = VideoProfile::High;
  bool vbr = false;
  EncoderDevice device = EncoderDevice::Auto;
  bool hevc = false;
  bool mjpeg = false;
  ProResProfile prores = ProResProfile::None;
  bool operator==(const VideoEncodeSettings&) const = default;

  PictureRequest picture() const { return {source, width, height}; }
  bool is_for_editing() const { return mjpeg || prores != ProResProfile::None; }
  // The same without what concerns only the sound: what an encoder is known by.
  VideoEncodeSettings encoder_key() const {
    VideoEncodeSettings key = *this;
    key.audio_kbps = 0;
    return key;
  }
};

// Into the limits that every pipeline has, uncompressed and encoded. `engine_fps` is the rate of the engine's clock; 0 asks for that rate.
PictureRequest clamp_picture(PictureRequest picture);
VideoEncodeSettings clamp_video_settings(VideoEncodeSettings settings, uint32_t engine_fps);

// What the encoder for H.264 and HEVC is opened with. Those of all pipelines work in the same tick: none may hold it up.
VideoEncoderSettings encoder_settings(const VideoEncodeSettings& settings);

// "1080p30 6.0 Mbps", for log lines and the operator.
std::string format_video_label(const VideoEncodeSettings& settings);

}  // namespace zuno
