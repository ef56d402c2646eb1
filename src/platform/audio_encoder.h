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

}  // namespace zuno
