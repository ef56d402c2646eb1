#include "platform/picture_scaling.h"

#include <algorithm>

// The sums below are worth vector instructions: they run for every picture of every tile.
#pragma GCC optimize("O3")

namespace zuno {

// The first source line and the one past the last that new line `i` covers.
static std::pair<size_t, size_t> covered(size_t i, size_t from, size_t to) {
  size_t begin = i * from / to;
  return {begin, std::min(std::max((i + 1) * from / to, begin + 1), from)};
}

std::vector<uint8_t> scale_picture(const PixelView& picture, Size size) {
  auto from_w = static_cast<size_t>(picture.width), from_h = static_cast<size_t>(picture.height);
  auto w = static_cast<size_t>(size.w), h = static_cast<size_t>(size.h);
  std::vector<uint8_t> scaled(4 * w * h);
  uint8_t* out = scaled.data();
  if (from_w == w && from_h == h) {
    for (size_t y = 0; y < h; ++y) out = std::copy_n(picture.pixels + y * picture.pitch, 4 * w, out);
    return scaled;
  }

  std::vector<uint32_t> sums(4 * from_w);  // of the rows that one new row covers
  uint32_t* const sum = sums.data();
  for (size_t y = 0; y < h; ++y) {
    auto [top, bottom] = covered(y, from_h, h);
    const uint8_t* row = picture.pixels + picture.pitch * top;
    std::copy_n(row, 4 * from_w, sums.begin());
    for (size_t each = top + 1; each < bottom; ++each) {
      row += picture.pitch;
      for (size_t i = 0; i < 4 * from_w; ++i) sum[i] += row[i];
    }
    for (size_t x = 0; x < w; ++x) {
      auto [left, right] = covered(x, from_w, w);
      uint32_t blue = 0, green = 0, red = 0;
      for (size_t i = 4 * left; i < 4 * right; i += 4) {
        blue += sums[i];
        green += sums[i + 1];
        red += sums[i + 2];
      }
      auto count = static_cast<uint32_t>((right - left) * (bottom - top));
      *out++ = static_cast<uint8_t>(blue / count);
      *out++ = static_cast<uint8_t>(green / count);
      *out++ = static_cast<uint8_t>(red / count);
      *out++ = 255;
    }
  }
  return scaled;
}

}  // namespace zuno
