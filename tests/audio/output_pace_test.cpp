#include "audio/output_pace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using namespace zuno;

namespace {

// Pieces of 10 ms on a clock that goes `rate` times as fast as ours; the machine holds some of them up.
struct DeviceClock {
  double rate;
  int pieces = 0;
  SoundTimeline::Clock::time_point next() {
    const std::chrono::duration<double> passed(++pieces * 0.01 / rate);
    const auto held_up = std::chrono::milliseconds(pieces % 7 == 0 ? 6 : pieces % 5);
    return SoundTimeline::Clock::time_point(std::chrono::seconds(1'000)) + held_up +
           std::chrono::duration_cast<std::chrono::microseconds>(passed);
  }
};

}  // namespace

// In a queue, sound cards that differ by 100 ppm leave a hole every 100 s, or the voice comes later and later.
TEST(OutputPace, microphone_and_output_stay_together_for_an_hour) {
  for (const double input_rate : {0.9999, 1.0001}) {
    const double output_rate = 1 / input_rate;
    SoundTimeline timeline(48'000);
    OutputPace pace(std::chrono::milliseconds(24));
    DeviceClock input{input_rate}, output{output_rate};
    const std::vector<int16_t> piece(960, 1'000);
    std::vector<int16_t> heard(962);
    auto input_at = input.next(), output_at = output.next();
    int holes = 0, played = 0;
    for (int n = 0; n < 720'000; ++n) {
      if (input_at <= output_at) {
        timeline.add(piece.data(), 480, input_at);
        input_at = input.next();
        continue;
      }
      const auto [first, frames] = pace.next(480, output_at);
      ASSERT_NEAR(double(frames), 480, 1);
      const int64_t late = SoundTimeline::frame_at(output_at) - first - int64_t(frames);
      output_at = output.next();
      if (++played < 200) continue;
      ASSERT_GT(late, 15 * 48);
      ASSERT_LT(late, 34 * 48);
      timeline.read(first, frames, heard.data());
      holes += std::count(heard.begin(), heard.begin() + 2 * ptrdiff_t(frames), 0) > 0;
    }
    EXPECT_EQ(holes, 0) << input_rate << " " << output_rate;
  }
}

TEST(OutputPace, a_hiccup_leaves_no_delay) {
  OutputPace pace(std::chrono::milliseconds(24));
  SoundTimeline::Clock::time_point now(std::chrono::seconds(1'000));
  for (int n = 0; n < 400; ++n) {
    now += std::chrono::milliseconds(n == 200 ? 310 : 10);
    const auto [first, frames] = pace.next(480, now);
    const int64_t late = SoundTimeline::frame_at(now) - first - int64_t(frames);
    if (n >= 200 && n <= 310) continue;
    EXPECT_EQ(late, 24 * 48) << n;
  }
}

// For a minute every twentieth piece comes 40 ms late; then all are punctual again.
TEST(OutputPace, a_busy_machine_makes_a_voice_late_but_cuts_no_holes) {
  using std::chrono::milliseconds;
  constexpr int64_t per_ms = 48, usual = 24 * per_ms;
  SoundTimeline timeline;
  OutputPace pace{milliseconds(24)};
  const SoundTimeline::Clock::time_point begin(std::chrono::seconds(1'000));
  const std::vector<int16_t> piece(960, 1'000);
  std::vector<int16_t> heard(962);
  int holes = 0;  // after the first second, as one hiccup is no reason for delay: the second is
  int64_t late = 0, latest = 0;
  for (int n = 1, came = 1; n <= 15'000; ++n) {
    const auto now = begin + milliseconds(10 * n + 5);
    for (; came <= n; ++came) {
      if (came < 6'000 && came % 20 == 0 && n < came + 4) break;
      timeline.add(piece.data(), 480, came == n ? now - milliseconds(5) : now - milliseconds(2));
    }
    const auto [first, frames] = pace.next(480, now);
    timeline.read(first, frames, heard.data());
    holes += n > 100 && std::count(heard.begin(), heard.begin() + 2 * ptrdiff_t(frames), 0) > 0;
    pace.stay_behind(std::clamp(timeline.longest_wait() + 2 * per_ms, usual, 80 * per_ms));
    late = SoundTimeline::frame_at(now) - first - int64_t(frames);
    latest = std::max(latest, late);
  }
  EXPECT_EQ(holes, 0);
  EXPECT_LT(latest, 60 * per_ms);
  EXPECT_NEAR(double(late), usual, per_ms);
}
