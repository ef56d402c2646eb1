#pragma once

#include <cstdint>
#include <memory>
#include <variant>
#include <vector>

#include "platform/encoded_media.h"

namespace zuno {

// A further sound track of a multitrack recording.
enum class SoundTrack : uint8_t { Microphones, Program };

struct TrackAacPacket {
  SoundTrack track = SoundTrack::Microphones;
  AacPacket packet;
};

// Uncompressed sound, interleaved stereo at 48 kHz.
struct PcmBlock {
  std::shared_ptr<const std::vector<int16_t>> samples;
  int64_t time = 0;
};

// What the encoder threads hand to a pipeline. A pipeline also receives kinds it has no use for and passes them over.
using PipelineMessage = std::variant<EncodedVideoPacket, AacPacket, TrackAacPacket, PcmBlock>;

}  // namespace zuno
