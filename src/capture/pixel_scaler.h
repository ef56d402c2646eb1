#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "base/geometry.h"
#include "platform/screen_capture.h"

namespace zuno {

// Scales screen pixels to another size, smoothly, so that small text stays readable in a recording that is smaller
// than the screen. Plain areas keep their exact colour. One thread uses a scaler; it keeps its memory from picture to
// picture.
class PixelScaler {
 public:
  // Valid until the next call, and as long as `pixels` when nothing had to be done.
  PixelView scale(PixelView pixels, Size size);

 private:
  // Where a new line or column lies between two old ones: `weight` of 256 is all of the second.
  struct Place {
    uint32_t first, weight;
  };
  static std::vector<Place> places(int32_t from, int32_t to);
  static void halve(const PixelView& pixels, std::vector<uint32_t>& out);

  std::array<std::vector<uint32_t>, 2> halves_;
  std::vector<uint32_t> row_, scaled_;
};

}  // namespace zuno
