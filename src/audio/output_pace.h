#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <limits>

#include "audio/sound_timeline.h"

namespace zuno {

// Tells an output device which stretch of the clock's time it plays next. The device asks at the pace of its own clock,
// never early, sometimes late: the most punctual request of each second tells how far it is, and by single frames more or
// less it stays where it should be. What piles up at a start or a hiccup would otherwise stay as delay for the whole show.
class OutputPace {
 public:
  using Clock = SoundTimeline::Clock;
  struct Stretch {
    int64_t first;
    size_t frames;  // to be played as the asked number of frames
  };
  // `behind`: how old the sound must be to have arrived.
  explicit OutputPace(std::chrono::milliseconds behind) : behind_(behind.count() * 48) {}
  Stretch next(size_t frames, Clock::time_point now = Clock::now());
  // Another age, in frames: an older one at once, as sound is missing already; back to a younger one unheard.
  void stay_behind(int64_t frames);

 private:
  void jump_to(int64_t frame);

  int64_t behind_, wanted_behind_ = behind_;
  int64_t next_ = std::numeric_limits<int64_t>::min() / 2;
  int64_t correction_ = 0;  // frames to leave out, or to add when negative
  int64_t settled_ = 0, observed_ = 0;
  int64_t least_late_ = std::numeric_limits<int64_t>::max();
};

// Plays `from` frames as `to` frames, which differ by one at most.
void fit_frames(const int32_t* samples, size_t from, int32_t* fitted, size_t to);

}  // namespace zuno
