/*
 * Shrinks by whole halves while the picture is at least twice the wanted size both ways, then
 * blends neighbouring pixels to reach the exact size. The halves alternate between two buffers,
 * and the blend goes through one row buffer into scaled_. The view that scale() returns points
 * into one of these buffers or at the caller's own pixels, so nothing is copied on the way out.
 */
#include "capture/pixel_scaler.h"

#include <algorithm>

// Every loop here runs over all pixels of every picture.
#pragma GCC optimize("O3")

namespace zuno {

namespace {

constexpr uint32_t every_second = 0x00ff00ff;

const uint32_t* row_of(const PixelView& pixels, int32_t y) {
  return reinterpret_cast<const uint32_t*>(pixels.pixels + static_cast<size_t>(y) * pixels.pitch);
}

// All four bytes at once: a x (256 - weight) + b x weight, rounded.
inline uint32_t mix(uint32_t a, uint32_t b, uint32_t weight) {
  // Every second byte gets 16 bits to work in, and 255 * 256 + 128 = 65408 still fits, so no byte
  // spills into the next. With weight 64, 100 and 200 give (19200 + 12800 + 128) >> 8 = 125.
  uint32_t even = (a & every_second) * (256 - weight) + (b & every_second) * weight + 0x00800080;
  uint32_t odd = (a >> 8 & every_second) * (256 - weight) + (b >> 8 & every_second) * weight + 0x00800080;
  return (even >> 8 & every_second) | (odd & ~every_second);
}

PixelView view_of(const std::vector<uint32_t>& pixels, int32_t width, int32_t height) {
  return {reinterpret_cast<const uint8_t*>(pixels.data()), static_cast<size_t>(width) * 4, width, height};
}

}  // namespace

std::vector<PixelScaler::Place> PixelScaler::places(int32_t from, int32_t to) {
  std::vector<Place> places(static_cast<size_t>(to));
  for (int32_t i = 0; i < to; ++i) {
    // Centres of pixels lie on centres; in 1/256 of an old pixel.
    int64_t at = ((2 * int64_t{i} + 1) * from * 128 / to) - 128;
    // When enlarging, the outermost centres fall outside the old pixels; they are held at the
    // edge.
    at = std::clamp<int64_t>(at, 0, (int64_t{from} - 1) * 256);
    // Stops one short of the last pixel so that first + 1 exists. From 2 to 4, the last place is
    // 256: first stays 0 and weight 256 takes all of the second.
    int64_t first = std::min<int64_t>(at / 256, std::max(from - 2, 0));
    places[static_cast<size_t>(i)] = {static_cast<uint32_t>(first), static_cast<uint32_t>(at - first * 256)};
  }
  return places;
}

// Each new pixel is the mean of four.
void PixelScaler::halve(const PixelView& pixels, std::vector<uint32_t>& out) {
  // An odd last column or row is left out.
  auto width = static_cast<size_t>(pixels.width / 2);
  int32_t height = pixels.height / 2;
  out.resize(width * static_cast<size_t>(height));
  uint32_t* to = out.data();
  for (int32_t y = 0; y < height; ++y, to += width) {
    const uint32_t* top = row_of(pixels, 2 * y);
    const uint32_t* bottom = row_of(pixels, 2 * y + 1);
    for (size_t x = 0; x < width; ++x) {
      uint32_t a = top[2 * x], b = top[2 * x + 1], c = bottom[2 * x], d = bottom[2 * x + 1];
      // Four bytes and the 2 for rounding add up to at most 1022, which fits the 16 bits each has.
      uint32_t even = (a & every_second) + (b & every_second) + (c & every_second) + (d & every_second) + 0x00020002;
      uint32_t odd = (a >> 8 & every_second) + (b >> 8 & every_second) + (c >> 8 & every_second) + (d >> 8 & every_second) + 0x00020002;
      to[x] = (even >> 2 & every_second) | (odd >> 2 & every_second) << 8;
    }
  }
}

// The size must be at least 1x1, or the halving might not end; FrameReader::show sees to that.
// 3840x2160 to 1280x720 is halved once, to 1920x1080, and blended from there.
PixelView PixelScaler::scale(PixelView pixels, Size size) {
  // Two neighbours are all that the last step looks at, so it must not leave out any.
  for (size_t turn = 0; pixels.width >= 2 * size.w && pixels.height >= 2 * size.h; turn ^= 1) {
    // From the second turn on, `pixels` lies in the other buffer, so the source isn't overwritten
    // while it is read.
    halve(pixels, halves_[turn]);
    pixels = view_of(halves_[turn], pixels.width / 2, pixels.height / 2);
  }
  if (pixels.width == size.w && pixels.height == size.h) return pixels;

  std::vector<Place> rows = places(pixels.height, size.h), columns = places(pixels.width, size.w);
  // A source one pixel wide or high has no neighbour and is blended with itself.
  int32_t right = pixels.width > 1 ? 1 : 0, below = pixels.height > 1 ? 1 : 0;
  row_.resize(static_cast<size_t>(pixels.width));
  scaled_.resize(static_cast<size_t>(size.w) * static_cast<size_t>(size.h));
  uint32_t* to = scaled_.data();
  for (const Place& row : rows) {
    const uint32_t* first = row_of(pixels, static_cast<int32_t>(row.first));
    const uint32_t* second = row_of(pixels, static_cast<int32_t>(row.first) + below);
    uint32_t* mixed = row_.data();
    // Rows are blended first, at the old width; the columns are then taken from the result.
    for (size_t x = 0, width = row_.size(); x < width; ++x) mixed[x] = mix(first[x], second[x], row.weight);
    for (const Place& column : columns) *to++ = mix(mixed[column.first], mixed[column.first + static_cast<uint32_t>(right)], column.weight);
  }
  return view_of(scaled_, size.w, size.h);
}

}  // namespace zuno
