#pragma once

#include <cstdint>
#include <vector>

#include "base/geometry.h"

namespace zuno {

// Scales a picture of 32-bit pixels (rows without padding): each new pixel is the mean of those it covers.
std::vector<uint8_t> scale_bgra(const uint8_t* pixels, Size from, Size to);

}  // namespace zuno
