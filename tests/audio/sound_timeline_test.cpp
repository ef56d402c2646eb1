#include "audio/sound_timeline.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using namespace zuno;
using namespace std::chrono_literals;

namespace {

const SoundTimeline::Clock::time_point start{1000s};

// Pieces of 10 ms whose left samples count up from 1, the nth coming at start + (n + 1) x 10 ms.
void add_pieces(SoundTimeline& timeline, int count) {
  for (int n = 0; n < count; ++n) {
    std::vector<int16_t> piece(960);
    for (int i = 0; i < 480; ++i) piece[i * 2] = static_cast<int16_t>(1 + n * 480 + i);
    timeline.add(piece.data(), 480, start + (n + 1) * 10ms);
  }
}

std::vector<int16_t> left(SoundTimeline& timeline, SoundTimeline::Clock::time_point from, size_t frames) {
  std::vector<int16_t> samples(frames * 2), left(frames);
  timeline.read(SoundTimeline::frame_at(from), frames, samples.data());
  for (size_t i = 0; i < frames; ++i) left[i] = samples[i * 2];
  return left;
}

}  // namespace

TEST(SoundTimeline, gives_each_stretch_what_was_heard_then) {
  SoundTimeline timeline;
  EXPECT_EQ(left(timeline, start, 3), (std::vector<int16_t>{0, 0, 0}));
  add_pieces(timeline, 20);
  EXPECT_EQ(left(timeline, start + 50ms, 3), (std::vector<int16_t>{2401, 2402, 2403}));
  // Before and after what is there: silence.
  EXPECT_EQ(left(timeline, start - 1ms, 50)[47], 0);
  EXPECT_EQ(left(timeline, start - 1ms, 50)[48], 1);
  EXPECT_EQ(left(timeline, start + 199ms, 50)[47], 9600);
  EXPECT_EQ(left(timeline, start + 199ms, 50)[48], 0);
}

// The most punctual pieces tell where the sound belongs: here the first one was 8 ms late.
TEST(SoundTimeline, joins_pieces_that_are_held_up) {
  SoundTimeline timeline;
  std::vector<int16_t> piece(960, 1000);
  const std::chrono::milliseconds delays[] = {8ms,  8ms,  0ms,  14ms, 5ms,  90ms, 80ms,
                                              70ms, 60ms, 50ms, 40ms, 30ms, 20ms, 10ms};
  for (int n = 0; n < 70; ++n) timeline.add(piece.data(), 480, start + n * 10ms + delays[n % 14]);
  EXPECT_EQ(std::ranges::count(left(timeline, start + 20ms, 32'160), 1000), 32'160);
  EXPECT_EQ(left(timeline, start + 691ms, 1)[0], 0);
}

// A server that is overloaded drops sound: what follows must not be lost as well, nor reach its readers too late.
TEST(SoundTimeline, goes_on_soon_after_lost_sound) {
  for (const auto lost : {100ms, 30ms}) {
    SoundTimeline timeline;
    std::vector<int16_t> piece(960, 1000);
    for (int n = 1; n <= 100; ++n) timeline.add(piece.data(), 480, start + n * 10ms + (n > 50 ? lost : 0ms));
    EXPECT_EQ(std::ranges::count(left(timeline, start + 200ms, 14'400), 1000), 14'400);
    EXPECT_EQ(std::ranges::count(left(timeline, start + lost + 700ms, 14'400), 1000), 14'400);
  }
}

// A guest's voice comes through a busy page: pieces are held up, and now and then 40 ms of it are missing for good.
TEST(SoundTimeline, a_reserve_bridges_what_is_late_or_lost) {
  SoundClock clock(50ms);
  SoundTimeline timeline;
  std::vector<int16_t> piece(960, 1000);
  std::chrono::milliseconds lost = 0ms;
  auto before = start;
  int64_t silent = 0;
  for (int n = 1; n < 3'000; ++n) {
    if (n % 1'000 == 300) lost += 40ms;
    const auto came = start + n * 10ms + lost + std::max(0, 3 - n % 50) * 10ms;
    // What whoever hears it 40 ms behind the clock has played until now.
    if (n > 50) silent += std::ranges::count(left(timeline, before - 40ms, static_cast<size_t>((came - before) / 1ms) * 48), 0);
    timeline.add(piece.data(), 480, clock.place(480, came), came);
    before = came;
  }
  EXPECT_EQ(silent, 0);
  EXPECT_EQ(left(timeline, before + 45ms, 1)[0], 1000);  // it still lies where it belongs
  EXPECT_EQ(left(timeline, before + 55ms, 1)[0], 0);
}

// On a machine with too much to do the voice stops for 150 ms every now and then: that is heard once.
TEST(SoundTimeline, a_reserve_grows_where_it_ran_dry_and_shrinks_again) {
  SoundClock clock(50ms);
  SoundTimeline timeline;
  std::vector<int16_t> piece(960, 1000);
  auto before = start;
  int64_t silent_at_first = 0, silent_later = 0;
  const auto hear = [&](int n, std::chrono::milliseconds late) {
    const auto came = start + n * 10ms + late;
    const auto heard = left(timeline, before - 40ms, static_cast<size_t>((came - before) / 1ms) * 48);
    if (n > 50) (n < 500 ? silent_at_first : silent_later) += std::ranges::count(heard, 0);
    timeline.add(piece.data(), 480, clock.place(480, came), came);
    before = came;
  };
  int n = 1;
  for (; n < 3'000; ++n) hear(n, std::max(0, 15 - n % 1'000 % 400) * 10ms);
  EXPECT_GT(silent_at_first, 0);
  EXPECT_EQ(silent_later, 0);
  EXPECT_EQ(left(timeline, before + 100ms, 1)[0], 1000);
  for (; n < 20'000; ++n) hear(n, 0ms);
  EXPECT_EQ(silent_later, 0);
  EXPECT_EQ(left(timeline, before + 45ms, 1)[0], 1000);
  EXPECT_EQ(left(timeline, before + 55ms, 1)[0], 0);
}

TEST(SoundTimeline, a_reserve_grows_by_no_more_than_was_lost) {
  SoundClock clock(50ms);
  SoundTimeline timeline;
  std::vector<int16_t> piece(960, 1000);
  auto came = start;
  for (int n = 1; n < 2'000; ++n) {
    came = start + n * 10ms + (n < 300 ? 0ms : 100ms);
    timeline.add(piece.data(), 480, clock.place(480, came), came);
  }
  EXPECT_EQ(left(timeline, came + 45ms, 1)[0], 1000);
  EXPECT_EQ(left(timeline, came + 120ms, 1)[0], 0);
}

TEST(SoundTimeline, a_gap_stays_where_it_was) {
  SoundTimeline timeline;
  std::vector<int16_t> piece(960, 1000);
  timeline.add(piece.data(), 480, start + 10ms);
  timeline.add(piece.data(), 480, start + 810ms);
  EXPECT_EQ(left(timeline, start + 9ms, 1)[0], 1000);
  EXPECT_EQ(left(timeline, start + 400ms, 1)[0], 0);
  EXPECT_EQ(left(timeline, start + 801ms, 1)[0], 1000);
}

// Clocks 0.05 % apart: after ten minutes the sound would lie 300 ms beside its picture.
TEST(SoundTimeline, follows_a_drifting_clock_unheard) {
  for (const double drift : {1.0005, 0.9995}) {
    SoundTimeline timeline;
    const double turn = 0.05;
    double phase = 0, most_disturbed = 0;
    std::vector<int16_t> before;
    std::chrono::duration<double> played{0};
    for (int n = 0; n < 120'000; ++n) {
      const size_t frames = n % 3 == 0 ? 40 : 340;  // servers don't deliver evenly
      std::vector<int16_t> piece(frames * 2);
      for (size_t i = 0; i < frames; ++i, phase += turn) piece[i * 2] = static_cast<int16_t>(10'000 * std::sin(phase));
      played += std::chrono::duration<double>(static_cast<double>(frames) / 48'000 * drift);
      const auto now = start + std::chrono::duration_cast<std::chrono::microseconds>(played);
      timeline.add(piece.data(), frames, now);
      if (n < 100 || n % 5 != 0) continue;
      const std::vector<int16_t> heard = left(timeline, now - 60ms, 2'000);
      // Each sample of a pure tone follows from the two before it.
      for (size_t i = 2; i < heard.size(); ++i) {
        most_disturbed =
            std::max(most_disturbed, std::abs(heard[i] - 2 * std::cos(turn) * heard[i - 1] + heard[i - 2]));
      }
    }
    EXPECT_LT(most_disturbed, 15);
  }
}
