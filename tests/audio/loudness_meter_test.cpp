#include "audio/loudness_meter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

using namespace zuno;
using namespace std::chrono_literals;

namespace {

LoudnessMeter::Clock::time_point now{1000s};

void play(LoudnessMeter& meter, double seconds, double dbfs) {
  const double amplitude = 32767 * std::pow(10, dbfs / 20);
  for (int block = 0; block < int(seconds * 10); ++block) {
    std::vector<int16_t> samples(9'600);
    for (size_t i = 0; i < 4'800; ++i) {
      samples[2 * i] = samples[2 * i + 1] =
          int16_t(std::lround(amplitude * std::sin(2 * std::numbers::pi * 1000 * double(i) / 48'000)));
    }
    now += 100ms;
    meter.feed(samples, now);
  }
}

}  // namespace

// The test signals and tolerances of EBU Tech 3341 and 3342.
TEST(LoudnessMeter, reads_the_standard_test_signals) {
  LoudnessMeter steady;
  play(steady, 20, -23);
  const LoudnessReadout tone = steady.read(now);
  EXPECT_NEAR(tone.momentary, -23, 0.1);
  EXPECT_NEAR(tone.short_term, -23, 0.1);
  EXPECT_NEAR(tone.integrated, -23, 0.1);
  EXPECT_NEAR(tone.peak, -23, 0.1);
  EXPECT_NEAR(tone.range, 0, 0.1);

  LoudnessMeter gated;  // what is far below the rest does not count
  play(gated, 10, -72);
  play(gated, 10, -36);
  play(gated, 60, -23);
  play(gated, 10, -36);
  play(gated, 10, -72);
  EXPECT_NEAR(gated.read(now).integrated, -23, 0.1);

  LoudnessMeter changing;
  play(changing, 20, -20);
  play(changing, 20, -30);
  EXPECT_NEAR(changing.read(now).range, 10, 1);
}

TEST(LoudnessMeter, has_values_only_for_what_it_heard) {
  LoudnessMeter meter;
  EXPECT_FALSE(meter.read(now).active);
  play(meter, 3.5, -200);
  EXPECT_EQ(meter.read(now).integrated, -99);
  EXPECT_EQ(meter.read(now).peak, -99);
  play(meter, 0.3, -10);
  EXPECT_NEAR(meter.read(now).peak, -10, 0.1);
  EXPECT_TRUE(meter.read(now + 1s).active);
  EXPECT_FALSE(meter.read(now + 2s).active);
  play(meter, 2, -30);
  EXPECT_NEAR(meter.read(now).peak, -10, 0.1);  // held
  play(meter, 2, -30);
  EXPECT_NEAR(meter.read(now).peak, -30, 0.1);
  meter.reset();
  EXPECT_EQ(meter.read(now).integrated, -99);
  play(meter, 0.3, -30);
  EXPECT_EQ(meter.read(now).momentary, -99);  // it takes 0.4 s
}
