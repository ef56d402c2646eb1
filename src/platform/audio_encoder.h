#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/result.h"
#include "platform/encoded_media.h"

namespace zuno {

// AAC LC, 48 kHz stereo. One thread at a time uses an encoder.
class AacEncoder {
 public:
  virtual ~AacEncoder() = default;
  // Takes interleaved samples (two a frame) and answers the packets that are finished, often none.
  virtual Result<std::vector<AacPacket>> encode(std::span<const int16_t> samples) = 0;
  virtual uint32_t kbps() const = 0;
};

// Any bit rate is accepted and rounded to 96, 128, 160 or 192. `start_frame` is the position of the first sample on
// the caller's time line.
Result<std::unique_ptr<AacEncoder>> open_aac_encoder(uint32_t kbps, uint64_t start_frame = 0);

// What a container or a receiver needs to know about every stream these encoders make (AudioSpecificConfig).
inline constexpr uint8_t aac_config[2] = {0x11, 0x90};

// 1024 samples of nothing, for AAC LC at any rate. Empty for more than two channels.
inline std::span<const uint8_t> silent_aac_frame(uint32_t channels) {
  static constexpr uint8_t mono[] = {0x01, 0x18, 0x20, 0x07}, stereo[] = {0x21, 0x10, 0x04, 0x60, 0x8c, 0x1c};
  if (channels > 2) return {};
  return channels == 1 ? std::span<const uint8_t>(mono) : std::span<const uint8_t>(stereo);
}

}  // namespace zuno
