#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "base/result.h"

namespace zuno {

// What a source in the network sends, as its library hands it over: valid only during the call that brings it. Times are
// in units of 100 ns on the sender's line; none when the sender doesn't tell.
struct ArrivingPicture {
  uint32_t four_letters = 0;  // the pixels' layout: "UYVY", "BGRA", "BGRX"
  int32_t width = 0, height = 0, stride = 0;
  const uint8_t* data = nullptr;
  std::optional<int64_t> length;  // bytes, when the library tells
  int32_t rate_numerator = 0, rate_denominator = 0;
  std::optional<int64_t> time;
};
struct ArrivingSound {
  int32_t rate = 0, channels = 0, samples = 0;  // samples of each channel
  const float* data = nullptr;                  // one channel after the other
  int64_t distance = 0;                         // samples from one channel to the next
  std::optional<int64_t> time;
};

class FrameTaker {
 public:
  virtual ~FrameTaker() = default;
  virtual void take_picture(const ArrivingPicture& picture) = 0;
  virtual void take_sound(const ArrivingSound& sound) = 0;
};

// A connection to such a source. One thread uses it; it comes back by itself when the source does.
class FrameInput {
 public:
  virtual ~FrameInput() = default;
  // Waits half a second at most for a picture or a block of sound. An error means that the connection is lost.
  virtual Result<> receive(FrameTaker& taker) = 0;
};

using OpenFrameInput = std::function<Result<std::unique_ptr<FrameInput>>()>;

}  // namespace zuno
