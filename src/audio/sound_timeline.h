#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

namespace zuno {

// The last second of a captured sound by the time at which it was heard. The capture adds pieces as they come, a
// reader takes any stretch; what is not there is silence. Frames are numbered: 48,000 for each second of the clock.
//
// The clock of a sound card and ours drift apart. Pieces are therefore joined without a gap, and lengthened or
// shortened by a frame until they lie where they belong; only after a real gap does the sound jump.
class SoundTimeline {
 public:
  using Clock = std::chrono::steady_clock;
  static int64_t frame_at(Clock::time_point time);

  SoundTimeline() : ring_(2 * size) {}
  // Interleaved left and right; `end` is when the last frame is heard.
  void add(const int16_t* samples, size_t frames, Clock::time_point end);
  // Fills `out` with the 2 x frames samples from frame `first` on.
  void read(int64_t first, size_t frames, int16_t* out);

 private:
  static constexpr int64_t size = 48'000;
  int16_t* at(int64_t frame) { return &ring_[static_cast<size_t>(frame % size) * 2]; }

  std::mutex lock_;
  std::vector<int16_t> ring_;
  int64_t next_ = 0;   // one after the newest frame
  double lateness_ = 0;  // of that frame, smoothed, in frames
};

}  // namespace zuno
