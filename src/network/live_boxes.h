#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "containers/picture_size.h"
#include "network/live_media.h"

namespace zuno {

// The boxes of the fragmented MP4 that the pages play live. Pictures are track 1 and count 90,000 a second, sound is
// track 2 and counts its own samples.

std::vector<uint8_t> build_live_init_segment(const PictureShape& shape, const ParameterSets& sets,
                                             const std::optional<AudioFormat>& sound);

struct LiveSample {
  uint32_t size = 0, duration = 0;
  int32_t shown_later = 0;  // than it is decoded; a picture may also be shown earlier
  bool key = true;
};
struct LiveRun {
  uint64_t time = 0;
  std::vector<LiveSample> samples;
};
// The description of a fragment; its data follows in a box of its own, first the pictures, then the sound.
std::vector<uint8_t> build_live_moof(uint32_t number, const LiveRun& pictures, const LiveRun& sound);

}  // namespace zuno
