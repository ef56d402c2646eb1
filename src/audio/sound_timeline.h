#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <mutex>
#include <vector>

namespace zuno {

// Where a piece of captured sound belongs. Frames are numbered: 48,000 for each second of the clock.
struct SoundPlace {
  int64_t first = 0, length = 0;  // it may have to be a frame longer or shorter than it came
  bool settled = false;           // the sound has been coming for a while
};

// Finds the places of the pieces that one device delivers, in their order. All who hear the device use the same, or they
// would lie a millisecond apart, and a voice in two microphones would sound hollow.
//
// A piece can be held up but never come early, so the most punctual one of each second tells where the sound belongs.
// Pieces are joined without a gap; as the clock of a sound card and ours drift apart, they are lengthened or shortened
// by a frame, and only where sound is really missing it jumps.
//
// Sound that comes irregularly, as from a page, gets a reserve: it lies by so much later, and may come that much too late.
// The reserve grows when it didn't last, and shrinks again slowly. It is filled by lengthening the sound, which also makes up
// for what such a source loses.
class SoundClock {
 public:
  using Clock = std::chrono::steady_clock;
  explicit SoundClock(std::chrono::milliseconds reserve = {}) : least_reserve_(reserve.count() * 48) {}
  static int64_t frame_at(Clock::time_point time);

  SoundPlace place(size_t frames, Clock::time_point came);

 private:
  void jump_to(int64_t frame);
  void observe(int64_t late, int64_t frames);
  void look_for_loss(int64_t late, int64_t now);
  void keep_reserve(int64_t late, int64_t waited);

  const int64_t least_reserve_;  // frames
  int64_t reserve_ = least_reserve_;
  int64_t last_came_ = 0;
  int64_t next_ = 0;        // one after the newest frame
  int64_t correction_ = 0;  // frames by which the sound still has to come later (or earlier)
  int64_t settled_ = 0;     // frames since the last jump
  int64_t observed_ = 0;    // frames since the search for the most punctual piece began
  int64_t least_late_ = std::numeric_limits<int64_t>::max();
  // Since when every piece has come far too late, and by how much at least.
  int64_t lost_since_ = 0, lost_ = 0;
};

// The last second (or more) of a captured sound by the time at which it came. The capture adds pieces, a reader takes any
// stretch; what is not there is silence.
class SoundTimeline {
 public:
  using Clock = SoundClock::Clock;
  static int64_t frame_at(Clock::time_point time) { return SoundClock::frame_at(time); }

  explicit SoundTimeline(int64_t size = 48'000) : size_(size), ring_(static_cast<size_t>(2 * size)) {}
  // Interleaved left and right. `ready`: when readers can have it.
  void add(const int16_t* samples, size_t frames, const SoundPlace& place, Clock::time_point ready);
  // Of a sound that nobody else hears.
  void add(const int16_t* samples, size_t frames, Clock::time_point now = Clock::now());
  // Fills `out` with the 2 x frames samples from frame `first` on.
  void read(int64_t first, size_t frames, int16_t* out);
  // How old (in frames) the newest sound became before more was there, at most within the last 10 to 20 s, but for one
  // hiccup. Who reads no closer than that finds no hole but that one.
  int64_t longest_wait();

 private:
  int16_t* at(int64_t frame) { return &ring_[static_cast<size_t>(frame % size_) * 2]; }
  void note_wait(int64_t wait, int64_t frames, bool settled);

  const int64_t size_;  // frames
  SoundClock clock_;    // only of the thread that adds
  std::mutex lock_;
  std::vector<int16_t> ring_;
  int64_t next_ = 0;  // one after the newest frame
  struct Waits {
    int64_t frames = 0, longest = 0, second = 0;
  };
  Waits waits_, waits_before_;  // of this period and the last
  int64_t last_wait_ = 0;
};

}  // namespace zuno
