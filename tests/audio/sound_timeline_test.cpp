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
  const std::chrono::milliseconds delays[] = {8ms, 8ms, 0ms, 14ms, 5ms, 90ms, 80ms, 70ms, 60ms, 50ms, 40ms, 30ms, 20ms, 10ms};
  for (int n = 0; n < 70; ++n) timeline.add(piece.data(), 480, start + n * 10ms + delays[n % 14]);
  EXPECT_EQ(std::ranges::count(left(timeline, start + 20ms, 32'160), 1000), 32'160);
  EXPECT_EQ(left(timeline, start + 691ms, 1)[0], 0);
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

// A card whose clock is 0.05 % slow: after ten minutes its sound would come 300 ms late.
TEST(SoundTimeline, follows_a_drifting_clock_without_a_gap) {
  SoundTimeline timeline;
  std::vector<int16_t> piece(960);
  double phase = 0;
  int largest_step = 0, last = 0;
  std::chrono::nanoseconds heard{0};
  for (int n = 0; n < 60'000; ++n) {
    for (int i = 0; i < 480; ++i, phase += 0.05) piece[i * 2] = static_cast<int16_t>(10'000 * std::sin(phase));
    heard += 10'005'000ns;
    const auto end = start + std::chrono::duration_cast<std::chrono::microseconds>(heard);
    timeline.add(piece.data(), 480, end);
    if (n < 10) continue;
    for (int16_t sample : left(timeline, end - 60ms, 400)) {
      if (last != 0) largest_step = std::max(largest_step, std::abs(sample - last));
      last = sample;
    }
    last = 0;
  }
  EXPECT_LT(largest_step, 510);  // the tone's own steepest step is 500
  EXPECT_NE(left(timeline, start + std::chrono::duration_cast<std::chrono::microseconds>(heard) - 5ms, 100), std::vector<int16_t>(100));
}
