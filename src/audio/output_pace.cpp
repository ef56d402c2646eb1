/*
 * Decides which frames of the timeline an output plays next, and stretches or squeezes a piece
 * that is one frame off. next() compares next_ with the place the clock asks for, then jumps or
 * works the difference off frame by frame. It locks nothing, so calls on one OutputPace must not
 * overlap.
 */
#include "audio/output_pace.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zuno {

namespace {
constexpr int64_t per_ms = 48;
constexpr int64_t watched = 1'000 * per_ms;
constexpr int64_t tolerated = 1 * per_ms;
constexpr int64_t correctable = 2 * per_ms;          // in a shorter piece one frame more or less could be heard
constexpr int64_t largest_correction = 20 * per_ms;  // beyond it the sound jumps
constexpr int64_t settling = 200 * per_ms;
}  // namespace

void OutputPace::jump_to(int64_t frame) {
  next_ = frame;
  correction_ = observed_ = settled_ = 0;
  least_late_ = std::numeric_limits<int64_t>::max();
}

void OutputPace::stay_behind(int64_t frames) {
  wanted_behind_ = frames;
  if (frames <= behind_) return;
  next_ -= frames - behind_;
  behind_ = frames;
}

OutputPace::Stretch OutputPace::next(size_t frames, Clock::time_point now) {
  const auto count = static_cast<int64_t>(frames);
  const int64_t due = SoundTimeline::frame_at(now) - behind_ - count;
  const int64_t earliest = settled_ < settling ? -tolerated : -largest_correction;
  // next_ starts far in the past, so the first request jumps here.
  if (due - next_ > watched || due - next_ < earliest) jump_to(due);
  settled_ += count;
  if (correction_ == 0) {
    least_late_ = std::min(least_late_, due - next_);
    observed_ += count;
    if (observed_ >= watched) {
      const int64_t late = std::exchange(least_late_, std::numeric_limits<int64_t>::max());
      observed_ = 0;
      if (late > largest_correction) {
        jump_to(next_ + late);
      } else if (std::abs(late) > tolerated) {
        correction_ = late;
      }
    }
  }
  // A correction of 100 makes requests for 480 frames take 481, a hundred times over; a negative
  // one makes them take 479.
  int64_t change = count >= correctable ? std::clamp<int64_t>(correction_, -1, 1) : 0;
  correction_ -= change;
  if (change == 0 && count >= correctable && behind_ > wanted_behind_) {
    --behind_;
    change = 1;
  }
  const Stretch stretch{next_, static_cast<size_t>(count + change)};
  next_ += count + change;
  return stretch;
}

void fit_frames(const int32_t* samples, size_t from, int32_t* fitted, size_t to) {
  // From 481 to 480 frames the step is 480/479, so the first and last frames are kept exactly.
  // `from` must be at least 1.
  const double step = to > 1 ? static_cast<double>(from - 1) / static_cast<double>(to - 1) : 0;
  for (size_t i = 0; i < to; ++i) {
    const double place = static_cast<double>(i) * step;
    const auto left = static_cast<size_t>(place), right = std::min(left + 1, from - 1);
    for (size_t side = 0; side < 2; ++side) {
      const double a = samples[left * 2 + side], b = samples[right * 2 + side];
      fitted[i * 2 + side] = static_cast<int32_t>(std::lround(a + (b - a) * (place - static_cast<double>(left))));
    }
  }
}

}  // namespace zuno
