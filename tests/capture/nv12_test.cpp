#include "capture/nv12.h"

#include <gtest/gtest.h>

#include <vector>

namespace zuno {
namespace {

struct Yuv {
  int y, cb, cr;
  bool operator==(const Yuv&) const = default;
};
void PrintTo(const Yuv& c, std::ostream* out) { *out << c.y << "/" << c.cb << "/" << c.cr; }

struct Picture {
  Size size;
  std::vector<uint8_t> bytes;
  explicit Picture(Size s) : size(s), bytes(nv12_size(s), 77) {}
  Yuv at(int x, int y) const {
    size_t row = static_cast<size_t>(y) * size.w, colours = static_cast<size_t>(size.w) * size.h;
    size_t pair = colours + static_cast<size_t>(y / 2) * size.w + (x & ~1);
    return {bytes[row + x], bytes[pair], bytes[pair + 1]};
  }
};

Picture convert(const std::vector<uint32_t>& pixels, Size source, Size shape, Size out) {
  Picture picture(out);
  PixelView view{reinterpret_cast<const uint8_t*>(pixels.data()), static_cast<size_t>(source.w) * 4, source.w, source.h};
  convert_to_nv12(view, shape, picture.bytes.data(), out);
  return picture;
}

TEST(Nv12, ColoursAreExactInEveryLane) {
  struct Case {
    uint32_t pixel;
    Yuv expected;
  };
  for (auto [pixel, expected] : {Case{0xffffff, {235, 128, 128}}, Case{0x000000, {16, 128, 128}},
                                 Case{0xff0000, {63, 103, 240}}, Case{0x0000ff, {32, 240, 119}}}) {
    Picture picture = convert(std::vector<uint32_t>(38 * 4, 0xab000000 | pixel), {38, 4}, {38, 4}, {38, 4});
    for (int x = 0; x < 38; ++x) EXPECT_EQ(picture.at(x, 3), expected) << x;
  }
}

// The wide and the single-pixel road must agree for every colour, not only for the pure ones.
TEST(Nv12, WideRowsEqualNarrowOnes) {
  std::vector<uint32_t> pixels(256);
  uint32_t seed = 1;
  for (uint32_t& pixel : pixels) pixel = seed = seed * 1664525 + 1013904223;
  Picture wide = convert(pixels, {128, 2}, {128, 2}, {128, 2});
  for (int x = 0; x < 128; x += 2) {
    Picture narrow = convert({pixels[x], pixels[x + 1], pixels[x + 128], pixels[x + 129]}, {2, 2}, {2, 2}, {2, 2});
    EXPECT_EQ(wide.at(x, 0), narrow.at(0, 0));
    EXPECT_EQ(wide.at(x + 1, 1), narrow.at(1, 1));
  }
}

TEST(Nv12, FitsWithEvenBars) {
  EXPECT_EQ(fit_area({1920, 1080}, {1280, 720}), (Rect{0, 0, 1280, 720}));
  EXPECT_EQ(fit_area({1920, 1080}, {640, 480}), (Rect{0, 60, 640, 360}));
  EXPECT_EQ(fit_area({640, 480}, {1920, 1080}), (Rect{240, 0, 1440, 1080}));
  EXPECT_EQ(fit_area({608, 1080}, {854, 480}), (Rect{292, 0, 270, 480}));
  EXPECT_EQ(fit_area({0, 0}, {640, 480}), (Rect{80, 0, 480, 480}));
}

TEST(Nv12, UprightSlices) {
  EXPECT_EQ(upright_slice({0, 30, 1920, 1080}, 0), (Rect{0, 30, 608, 1080}));
  EXPECT_EQ(upright_slice({0, 30, 1920, 1080}, 100), (Rect{1312, 30, 608, 1080}));
  EXPECT_EQ(upright_slice({0, 0, 100, 1080}, 50), (Rect{0, 0, 100, 1080}));
}

TEST(Nv12, StretchesIntoTheFittedAreaAndBlackensTheRest) {
  // Red above blue, in a picture with bars left and right.
  Picture picture = convert({0xff0000, 0xff0000, 0x0000ff, 0x0000ff}, {2, 2}, {2, 2}, {64, 32});
  Yuv black{16, 128, 128}, red{63, 103, 240}, blue{32, 240, 119};
  EXPECT_EQ(picture.at(15, 16), black);
  EXPECT_EQ(picture.at(16, 15), red);
  EXPECT_EQ(picture.at(47, 16), blue);
  EXPECT_EQ(picture.at(48, 16), black);
}

}  // namespace
}  // namespace zuno
