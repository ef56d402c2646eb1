/*
 * Checks the conversion of 32-bit pixels to NV12, the geometry that places one picture inside
 * another, and the scaler. Small pictures are built in memory, converted into a buffer of the
 * right size and read back as luma and chroma per pixel. The expected values are exact, so a
 * change in rounding or in the order of the chroma bytes fails here.
 */
#include "capture/nv12.h"

#include <gtest/gtest.h>

#include <vector>

#include "capture/pixel_scaler.h"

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
  // The buffer starts with 77, a value that none of the fixed expected colours contains, so a byte
  // the conversion leaves unwritten shows up in the comparison.
  explicit Picture(Size s) : size(s), bytes(nv12_size(s), 77) {}
  // The luma plane is followed by rows of Cb and Cr pairs, one pair for each 2x2 block. In a 4x4
  // picture the pixel (3, 3) has its luma at 12 + 3 = 15 and its pair at 16 + 4 + 2 = 22.
  Yuv at(int x, int y) const {
    size_t row = static_cast<size_t>(y) * size.w, colours = static_cast<size_t>(size.w) * size.h;
    size_t pair = colours + static_cast<size_t>(y / 2) * size.w + (x & ~1);
    return {bytes[row + x], bytes[pair], bytes[pair + 1]};
  }
};

PixelView view_of(const std::vector<uint32_t>& pixels, Size size) {
  return {reinterpret_cast<const uint8_t*>(pixels.data()), static_cast<size_t>(size.w) * 4, size.w, size.h};
}

Picture convert(const std::vector<uint32_t>& pixels, Size source, Size out) {
  Picture picture(out);
  convert_to_nv12(view_of(pixels, source), picture.bytes.data(), out);
  return picture;
}

TEST(Nv12, ColoursAreExactInEveryLane) {
  struct Case {
    uint32_t pixel;
    Yuv expected;
  };
  for (auto [pixel, expected] : {Case{0xffffff, {235, 128, 128}}, Case{0x000000, {16, 128, 128}},
                                 Case{0xff0000, {63, 103, 240}}, Case{0x0000ff, {32, 240, 119}}}) {
    // A width of 38 is no multiple of 8, 16 or 32, so a row also has a remainder behind its wide
    // steps. The top byte 0xab must have no influence on the result.
    Picture picture = convert(std::vector<uint32_t>(38 * 4, 0xab000000 | pixel), {38, 4}, {38, 4});
    for (int x = 0; x < 38; ++x) EXPECT_EQ(picture.at(x, 3), expected) << x;
  }
}

// The wide and the single-pixel road must agree for every colour, not only for the pure ones.
TEST(Nv12, WideRowsEqualNarrowOnes) {
  std::vector<uint32_t> pixels(256);
  uint32_t seed = 1;
  // The multiplication wraps at 32 bits, which gives the same mixed colours in each run.
  for (uint32_t& pixel : pixels) pixel = seed = seed * 1664525 + 1013904223;
  Picture wide = convert(pixels, {128, 2}, {128, 2});
  for (int x = 0; x < 128; x += 2) {
    // Takes the 2x2 block at column x out of both rows, the second of which begins at index 128,
    // and converts it alone.
    Picture narrow = convert({pixels[x], pixels[x + 1], pixels[x + 128], pixels[x + 129]}, {2, 2}, {2, 2});
    EXPECT_EQ(wide.at(x, 0), narrow.at(0, 0));
    EXPECT_EQ(wide.at(x + 1, 1), narrow.at(1, 1));
  }
}

TEST(Nv12, FitsWithEvenBars) {
  EXPECT_EQ(fit_area({1920, 1080}, {1280, 720}), (Rect{0, 0, 1280, 720}));
  EXPECT_EQ(fit_area({1920, 1080}, {640, 480}), (Rect{0, 60, 640, 360}));
  EXPECT_EQ(fit_area({1366, 768}, {1920, 1080}), (Rect{0, 0, 1920, 1080}));
  // The exact width would be 1360 * 1080 / 768 = 1912.5. So narrow a bar is dropped and the
  // picture fills the whole area.
  EXPECT_EQ(fit_area({1360, 768}, {1920, 1080}), (Rect{0, 0, 1920, 1080}));
  EXPECT_EQ(fit_area({640, 480}, {1920, 1080}), (Rect{240, 0, 1440, 1080}));
  EXPECT_EQ(fit_area({608, 1080}, {854, 480}), (Rect{292, 0, 270, 480}));
  EXPECT_EQ(fit_area({0, 0}, {640, 480}), (Rect{80, 0, 480, 480}));
}

TEST(Nv12, UprightSlices) {
  // A 9:16 slice of 1080 rows is 607.5 wide and becomes 608. The second argument moves it through
  // the free width: at 100 it starts at 1920 - 608 = 1312. A source narrower than the slice is
  // kept whole.
  EXPECT_EQ(upright_slice({0, 30, 1920, 1080}, 0), (Rect{0, 30, 608, 1080}));
  EXPECT_EQ(upright_slice({0, 30, 1920, 1080}, 100), (Rect{1312, 30, 608, 1080}));
  EXPECT_EQ(upright_slice({0, 0, 100, 1080}, 50), (Rect{0, 0, 100, 1080}));
}

TEST(Nv12, LiesInTheMiddleOfBlack) {
  // The free width of 32 is split into 16 on each side. The two spare rows both go below the
  // picture, because one row on each side would split the 2x2 chroma blocks.
  Picture picture = convert(std::vector<uint32_t>(32 * 32, 0xff0000), {32, 32}, {64, 34});
  Yuv black{16, 128, 128}, red{63, 103, 240};
  EXPECT_EQ(picture.at(15, 16), black);
  EXPECT_EQ(picture.at(16, 0), red);
  EXPECT_EQ(picture.at(47, 31), red);
  EXPECT_EQ(picture.at(48, 16), black);
  EXPECT_EQ(picture.at(20, 32), black);
}

TEST(PixelScaler, KeepsPlainColoursAndMixesAtEdges) {
  PixelScaler scaler;
  auto pixel = [](const PixelView& view, int x, int y) {
    return reinterpret_cast<const uint32_t*>(view.pixels + static_cast<size_t>(y) * view.pitch)[x] & 0xffffff;
  };
  for (Size size : {Size{2, 2}, Size{30, 14}, Size{66, 36}, Size{200, 100}}) {
    std::vector<uint32_t> plain(66 * 36, 0x01fe7d);
    PixelView scaled = scaler.scale(view_of(plain, {66, 36}), size);
    ASSERT_EQ(scaled.width, size.w);
    ASSERT_EQ(scaled.height, size.h);
    for (int i = 0; i < size.w * size.h; ++i) ASSERT_EQ(pixel(scaled, i % size.w, i / size.w), 0x01fe7du) << size.w;
  }
  // Fine black and white stripes become an even grey instead of vanishing or flickering.
  std::vector<uint32_t> stripes(64 * 8);
  for (size_t i = 0; i < stripes.size(); ++i) stripes[i] = i % 2 ? 0xffffff : 0;
  // Each output pixel covers four columns, two black and two white, whose mean of 127.5 is rounded
  // up to 0x80.
  PixelView grey = scaler.scale(view_of(stripes, {64, 8}), {16, 2});
  for (int x = 0; x < 16; ++x) EXPECT_EQ(pixel(grey, x, 1), 0x808080u);
  // A picture that grows keeps its corners.
  std::vector<uint32_t> corners{0xff0000, 0x00ff00, 0x0000ff, 0xffffff};
  PixelView grown = scaler.scale(view_of(corners, {2, 2}), {8, 8});
  EXPECT_EQ(pixel(grown, 0, 0), 0xff0000u);
  EXPECT_EQ(pixel(grown, 7, 7), 0xffffffu);
}

}  // namespace
}  // namespace zuno
