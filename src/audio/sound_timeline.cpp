#include "audio/sound_timeline.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace zuno {

namespace {
constexpr int64_t per_ms = 48;
constexpr int64_t watched = 1'000 * per_ms;          // how long the most punctual piece is looked for
constexpr int64_t tolerated = 2 * per_ms;            // what even the most punctual ones differ by
constexpr int64_t correctable = 2 * per_ms;          // in a shorter piece one frame more or less could be heard
constexpr int64_t unheard_part = 60;                 // a voice may be as much lower or higher for a while
constexpr int64_t longest_reserve = 250 * per_ms;
constexpr int64_t readers_behind = 24 * per_ms;      // at least; they don't miss a piece that is late by so much
constexpr int64_t shrinking = 2 * per_ms;            // of a reserve, each second
constexpr int64_t largest_correction = 40 * per_ms;  // anything beyond is missing sound, not a clock
constexpr int64_t longest_delay = 500 * per_ms;      // no piece is held up for so long
constexpr int64_t noticeable_loss = 10 * per_ms;     // readers come close behind
constexpr int64_t longest_backlog = 50 * per_ms;     // what was only held up has arrived by then
constexpr int64_t settling = 200 * per_ms;           // after a start, before anyone listens, the sound may still jump
constexpr int64_t period_of_waits = 10'000 * per_ms;
constexpr int64_t longest_hold_up = 200 * per_ms;    // who lets wait for longer was gone
}  // namespace

int64_t SoundClock::frame_at(Clock::time_point time) {
  const auto passed = std::chrono::duration_cast<std::chrono::microseconds>(time.time_since_epoch()).count();
  return passed * per_ms / 1'000;
}

void SoundClock::jump_to(int64_t frame) {
  next_ = frame;
  correction_ = observed_ = settled_ = lost_ = 0;
  least_late_ = std::numeric_limits<int64_t>::max();
}

// `late`: by how much a piece came after the time at which it would lie now.
void SoundClock::observe(int64_t late, int64_t frames) {
  if (correction_ != 0) return;
  least_late_ = std::min(least_late_, late);
  observed_ += frames;
  if (observed_ < watched) return;
  if (least_late_ > largest_correction + reserve_) return jump_to(next_ + least_late_);
  reserve_ = std::max(least_reserve_, reserve_ - shrinking);
  correction_ = std::abs(least_late_) > tolerated ? least_late_ : 0;
  observed_ = 0;
  least_late_ = std::numeric_limits<int64_t>::max();
}

// A server that could not keep up drops sound. What follows would lie too early, where readers have passed already.
void SoundClock::look_for_loss(int64_t late, int64_t now) {
  if (late <= noticeable_loss) {
    lost_ = 0;
    return;
  }
  if (lost_ == 0) lost_since_ = now;
  lost_ = lost_ == 0 ? late : std::min(lost_, late);
  if (now - lost_since_ > longest_backlog) jump_to(next_ + lost_);
}

// What readers have missed is heard all the same, a little later. `waited`: for how long nothing came.
void SoundClock::keep_reserve(int64_t late, int64_t waited) {
  const int64_t missed = std::max<int64_t>(0, late - reserve_ - readers_behind);
  next_ += missed;
  if (missed > 0 || reserve_ > least_reserve_) {
    reserve_ = std::clamp(std::max(reserve_ + missed, waited), reserve_, longest_reserve);
  }
}

SoundPlace SoundClock::place(size_t frames, Clock::time_point came) {
  const auto count = static_cast<int64_t>(frames);
  int64_t begin = frame_at(came) + reserve_ - count;
  const bool settled = settled_ >= settling;
  const int64_t waited = frame_at(came) - std::exchange(last_came_, frame_at(came)) - count;
  const int64_t earliest = !settled ? -tolerated : least_reserve_ > 0 ? -longest_reserve : -largest_correction;
  if (begin - next_ > longest_delay || begin - next_ < earliest) jump_to(begin);
  if (least_reserve_ == 0) {
    look_for_loss(begin - next_, begin + count);
  } else if (settled) {
    keep_reserve(begin - next_, waited);
    begin = frame_at(came) + reserve_ - count;
  }
  settled_ += count;
  observe(begin - next_, count);

  const int64_t most = count < correctable ? 0 : least_reserve_ > 0 ? count / unheard_part : 1;
  const int64_t change = std::clamp(correction_, -most, most);
  correction_ -= change;
  next_ += count + change;
  return {next_ - count - change, count + change, settled};
}

// What was held up comes all at once, and only its first piece let wait.
void SoundTimeline::note_wait(int64_t wait, int64_t frames, bool settled) {
  const bool grew = wait > std::exchange(last_wait_, wait);
  if (!settled || wait > longest_hold_up) return;
  if ((waits_.frames += frames) > period_of_waits) waits_before_ = std::exchange(waits_, {});
  if (!grew) return;
  waits_.second = std::max(waits_.second, std::min(wait, waits_.longest));
  waits_.longest = std::max(waits_.longest, wait);
}

int64_t SoundTimeline::longest_wait() {
  std::lock_guard held(lock_);
  return std::max(waits_.second, waits_before_.second);
}

void SoundTimeline::add(const int16_t* samples, size_t frames, Clock::time_point now) {
  if (frames > 0) add(samples, frames, clock_.place(frames, now), now);
}

void SoundTimeline::add(const int16_t* samples, size_t frames, const SoundPlace& place, Clock::time_point ready) {
  const auto count = static_cast<int64_t>(frames);
  std::lock_guard held(lock_);
  note_wait(frame_at(ready) - next_, count, place.settled);
  for (int64_t gap = std::max(next_, place.first - size_); gap < place.first; ++gap) std::fill_n(at(gap), 2, int16_t{0});
  next_ = place.first;
  const double step = place.length > 1 ? static_cast<double>(count - 1) / static_cast<double>(place.length - 1) : 0;
  for (int64_t i = 0; i < place.length; ++i) {
    const double from_place = static_cast<double>(i) * step;
    const auto from = static_cast<int64_t>(from_place);
    const int64_t to = std::min(from + 1, count - 1);
    for (int side = 0; side < 2; ++side) {
      const double a = samples[from * 2 + side], b = samples[to * 2 + side];
      at(next_ + i)[side] = static_cast<int16_t>(std::lround(a + (b - a) * (from_place - static_cast<double>(from))));
    }
  }
  next_ += place.length;
}

void SoundTimeline::read(int64_t first, size_t frames, int16_t* out) {
  static constexpr int16_t silence[2]{};
  std::lock_guard held(lock_);
  for (int64_t frame = first; frame < first + static_cast<int64_t>(frames); ++frame, out += 2) {
    const bool is_there = frame < next_ && frame >= next_ - size_;
    std::copy_n(is_there ? at(frame) : silence, 2, out);
  }
}

}  // namespace zuno
