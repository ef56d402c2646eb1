/*
 * Feeds made-up pictures and sound to ArrivingFrames and checks what it then holds: an NV12
 * picture, 16-bit stereo samples and a time in steps of 100 ns. The object keeps its last picture,
 * last sound and clock from call to call. So the picture test clears it before each case, and the
 * clock test takes a new object for each kind of sender.
 */
#include "devices/arriving_frames.h"

#include <gtest/gtest.h>

#include "devices/ndi_library.h"

namespace zuno {
namespace {

std::vector<uint8_t> plain(size_t count, const std::vector<uint8_t>& pixels) {
  std::vector<uint8_t> data(count);
  for (size_t i = 0; i < count; ++i) data[i] = pixels[i % pixels.size()];
  return data;
}

TEST(ArrivingFrames, TakesWhatCanBeShownInASizeThatCanBeEncoded) {
  struct Case {
    const char* letters;
    int32_t width, height, stride, numerator, denominator;
    int64_t length;
    Size size;  // none: not taken
    uint32_t fps;
  };
  // Odd sizes lose a column and a row. Larger ones shrink into 1920x1080 and keep their shape:
  // 1000x4000 is scaled by 1080 / 4000 to 270x1080. The rate is rounded, held to 60 at most, and
  // is 30 when the denominator is 0. Refused are a stride shorter than a row, data one byte short,
  // a width of 1 or of a million, and P216.
  const Case cases[] = {
      {"UYVY", 1281, 721, 2564, 30000, 1001, 2564 * 721, {1280, 720}, 30},
      {"UYVY", 640, 360, 2000, 120000, 1001, 2000 * 360, {640, 360}, 60},
      {"BGRA", 640, 360, 2560, 25, 0, 2560 * 360, {640, 360}, 30},
      {"UYVY", 3840, 2160, 7680, 25, 1, 7680 * 2160, {1920, 1080}, 25},
      {"BGRX", 1000, 4000, 4000, 25, 1, 4000 * 4000, {270, 1080}, 25},
      {"UYVY", 640, 360, 1279, 25, 1, 1280 * 360, {}, 0},
      {"BGRA", 640, 360, 1280, 25, 1, 2560 * 360, {}, 0},
      {"UYVY", 640, 360, 1280, 25, 1, 1280 * 360 - 1, {}, 0},
      {"UYVY", 1, 360, 1280, 25, 1, 1280 * 360, {}, 0},
      {"UYVY", 1'000'000, 2, 2'000'000, 25, 1, 4'000'000, {}, 0},
      {"P216", 640, 360, 1280, 25, 1, 1280 * 360 * 2, {}, 0},
  };
  ArrivingFrames frames;
  for (const Case& each : cases) {
    SCOPED_TRACE(fmt::format("{} {}x{}", each.letters, each.width, each.height));
    const bool uyvy = each.letters[0] == 'U';  // a full blue, either way
    const auto data = plain(size_t(each.length), uyvy ? std::vector<uint8_t>{240, 32, 119, 32} : std::vector<uint8_t>{255, 0, 0, 0});
    ArrivingPicture picture;
    // The last letter is shifted in first, so the first one ends up in the lowest byte.
    for (int i = 3; i >= 0; --i) picture.four_letters = picture.four_letters << 8 | uint8_t(each.letters[i]);
    picture.width = each.width;
    picture.height = each.height;
    picture.stride = each.stride;
    picture.data = data.data();
    picture.length = each.length;
    picture.rate_numerator = each.numerator;
    picture.rate_denominator = each.denominator;
    frames.clear();
    frames.take_picture(picture);
    ASSERT_EQ(frames.picture() != nullptr, each.size.w > 0);
    if (!frames.picture()) continue;
    const ArrivingFrames::Picture& taken = *frames.picture();
    EXPECT_EQ(taken.size, each.size);
    EXPECT_EQ(taken.sent, Size(each.width, each.height));
    EXPECT_EQ(taken.fps, each.fps);
    const size_t pixels = size_t(each.size.w) * size_t(each.size.h);
    // NV12 has a byte of brightness per pixel, then a U and V pair for every four pixels: 640x360
    // gives 230400 + 115200 bytes, the first U at 230400.
    ASSERT_EQ(taken.nv12.size(), pixels * 3 / 2);
    EXPECT_NEAR(taken.nv12[pixels / 2], 32, 1);
    EXPECT_NEAR(taken.nv12[pixels], 240, 1);
    EXPECT_NEAR(taken.nv12[pixels + 1], 119, 1);
  }
}

TEST(ArrivingFrames, SoundOfAnyRateBecomesStereo) {
  const std::vector<float> left(441, 0.5f), both = [] {
    std::vector<float> samples(500 + 441, -2.0f);  // the second channel, too loud, begins after a gap
    std::fill_n(samples.begin(), 441, 0.5f);
    return samples;
  }();
  ArrivingFrames frames;
  frames.take_sound({44'100, 2, 441, both.data(), 500, 1000});
  ASSERT_TRUE(frames.sound());
  // 441 samples at 44100 Hz last 10 ms, which is 480 pairs at 48000 Hz. Even places are left, odd
  // ones right, and -2.0 is held at the limit instead of overflowing.
  EXPECT_NEAR(frames.sound()->samples.size(), 960, 2);
  EXPECT_EQ(frames.sound()->samples[600], 16383);
  EXPECT_EQ(frames.sound()->samples[601], -32767);
  EXPECT_EQ(frames.sound()->time, 1000);
  frames.take_sound({48'000, 1, 441, left.data(), 441, {}});
  EXPECT_EQ(frames.sound()->samples, std::vector<int16_t>(882, 16383));
}

// A frame without a stamp between others that have one must not jump to another clock.
TEST(ArrivingFrames, OneClockForAConnection) {
  const std::vector<float> samples(480);
  const auto time = [&](ArrivingFrames& frames, std::optional<int64_t> stamp) {
    frames.take_sound({48'000, 1, 480, samples.data(), 480, stamp});
    return frames.sound()->time;
  };
  constexpr int64_t ten_seconds = 100'000'000;
  ArrivingFrames stamped;
  EXPECT_EQ(time(stamped, 5000), 5000);
  const int64_t guessed = time(stamped, {});
  EXPECT_TRUE(guessed >= 5000 && guessed < ten_seconds) << guessed;
  ArrivingFrames unstamped;
  // This sender begins on a clock of our own, and a later stamp of 5000 must not pull it back.
  const int64_t first = time(unstamped, {});
  EXPECT_LT(time(unstamped, 5000) - first, ten_seconds);
  EXPECT_GE(time(unstamped, 5000), first);
}

}  // namespace
}  // namespace zuno
