#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/encoded_media.h"

namespace zuno {

enum class VideoProfile : uint8_t { High, Main, Baseline };  // H.264 only
enum class EncoderDevice : uint8_t { Auto, Gpu, Cpu };

struct VideoEncoderSettings {
  uint32_t width = 0, height = 0;  // even
  uint32_t fps = 30;
  uint32_t kbps = 6000;
  uint32_t keyframe_secs = 2;  // 0 = 2, at most 10
  VideoProfile profile = VideoProfile::High;
  EncoderDevice device = EncoderDevice::Auto;
  bool vbr = false;  // peaks up to 1.5 x kbps
  bool hevc = false;
  // A graphics card that is slow or hangs costs its own pictures then, and never the caller's time.
  bool in_time = false;
};

// H.264 or HEVC for live use: each picture's packet comes out of the same call (from a graphics card at times out of a later
// one), every key frame carries the parameter sets, colours are BT.709 in limited range. One thread at a time uses an
// encoder. After an error close it and open another.
class VideoEncoder {
 public:
  virtual ~VideoEncoder() = default;
  // `nv12` holds width x height x 3 / 2 bytes.
  virtual Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) = 0;
  // The next picture becomes a key frame.
  virtual void request_key() = 0;
  // What the encoder still holds; it takes no further pictures.
  virtual Result<std::vector<EncodedVideoPacket>> drain() = 0;
  virtual const std::string& name() const = 0;
  virtual bool hardware() const = 0;
};

// The graphics card's when it has one that works, else the processor's; only one of them when the settings name it. A card
// that fails later is replaced without an error.
Result<std::unique_ptr<VideoEncoder>> open_video_encoder(const VideoEncoderSettings& settings);

}  // namespace zuno
