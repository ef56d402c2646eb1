/*
 * Feeds short runs of samples at several rates into StereoResampler, which turns them into 48,000
 * Hz and keeps its place between calls.
 */
#include "cast/stereo_resampler.h"

#include <gtest/gtest.h>

namespace zuno {
namespace {

std::vector<int16_t> convert(StereoResampler& resampler, std::vector<int16_t> samples) {
  std::vector<int16_t> out;
  resampler.convert(samples, out);
  return out;
}

TEST(StereoResampler, SameRateIsCopied) {
  StereoResampler same(48'000);
  EXPECT_EQ(convert(same, {1, 2, 3, 4}), (std::vector<int16_t>{1, 2, 3, 4}));
}

TEST(StereoResampler, TwiceTheRateKeepsEverySecondFrameOneLate) {
  StereoResampler half(96'000);
  // Silence stands before the first frame, and output ends one frame before the newest, so 40
  // comes only with the next call.
  EXPECT_EQ(convert(half, {10, -10, 20, -20, 30, -30, 40, -40}), (std::vector<int16_t>{0, 0, 20, -20}));
  EXPECT_EQ(convert(half, {}), std::vector<int16_t>());
  EXPECT_EQ(convert(half, {50, -50, 60, -60}), (std::vector<int16_t>{40, -40}));
}

TEST(StereoResampler, HalvesRoundAwayFromZero) {
  StereoResampler up(24'000);
  // Each second output frame lies halfway between two inputs: 1.5 becomes 2 and -0.5 becomes -1.
  EXPECT_EQ(convert(up, {-32768, 3, 32767, 4, 0, 0}), (std::vector<int16_t>{0, 0, -16384, 2, -32768, 3, -1, 4, 32767, 4}));
}

TEST(StereoResampler, BlocksGiveAsManyFramesAsOneStream) {
  StereoResampler cut(44'100), whole(44'100);
  std::vector<int16_t> blocks;
  for (int i = 0; i < 100; ++i) cut.convert(std::vector<int16_t>(441 * 2), blocks);
  // Steps are 0.91875 input frames long: 44,099 / 0.91875 = 47,998.9, so frames 0 to 47,998 come
  // out.
  EXPECT_EQ(blocks.size() / 2, 47'999u);
  EXPECT_EQ(convert(whole, std::vector<int16_t>(44'100 * 2)).size(), blocks.size());
}

}  // namespace
}  // namespace zuno
