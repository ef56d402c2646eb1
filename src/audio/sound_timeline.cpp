#include "audio/sound_timeline.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace zuno {

namespace {
constexpr int64_t largest_shift = 1'920;  // frames, 40 ms: more than that is a gap
constexpr double tolerated = 96;          // frames, 2 ms: what the measured times tremble by
constexpr double smoothing = 0.01;        // a second, with pieces of 10 ms
}  // namespace

int64_t SoundTimeline::frame_at(Clock::time_point time) {
  const auto passed = std::chrono::duration_cast<std::chrono::microseconds>(time.time_since_epoch()).count();
  return passed * 48 / 1'000;
}

void SoundTimeline::add(const int16_t* samples, size_t frames, Clock::time_point end) {
  if (frames == 0) return;
  const auto count = static_cast<int64_t>(frames);
  const int64_t begin = frame_at(end) - count;
  std::lock_guard held(lock_);
  int64_t length = count;
  if (std::abs(begin - next_) > largest_shift) {
    for (int64_t frame = std::max(next_, begin - size); frame < begin; ++frame) std::fill_n(at(frame), 2, int16_t{0});
    next_ = begin;
    lateness_ = 0;
  } else {
    lateness_ += (static_cast<double>(begin - next_) - lateness_) * smoothing;
    if (std::abs(lateness_) > tolerated && count > 1) length += lateness_ > 0 ? 1 : -1;
  }
  const double step = length > 1 ? static_cast<double>(count - 1) / static_cast<double>(length - 1) : 0;
  for (int64_t i = 0; i < length; ++i) {
    const double place = static_cast<double>(i) * step;
    const auto from = static_cast<int64_t>(place);
    const int64_t to = std::min(from + 1, count - 1);
    for (int side = 0; side < 2; ++side) {
      const double a = samples[from * 2 + side], b = samples[to * 2 + side];
      at(next_ + i)[side] = static_cast<int16_t>(std::lround(a + (b - a) * (place - static_cast<double>(from))));
    }
  }
  next_ += length;
}

void SoundTimeline::read(int64_t first, size_t frames, int16_t* out) {
  static constexpr int16_t silence[2]{};
  std::lock_guard held(lock_);
  for (int64_t frame = first; frame < first + static_cast<int64_t>(frames); ++frame, out += 2) {
    const bool is_there = frame < next_ && frame >= next_ - size;
    std::copy_n(is_there ? at(frame) : silence, 2, out);
  }
}

}  // namespace zuno
