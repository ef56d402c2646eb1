#pragma once

#include <cstdint>
#include <vector>

#include "base/geometry.h"
#include "platform/screen_capture.h"

namespace zuno {

// Scales a picture: each new pixel is the mean of those it covers. Rows of the answer follow without padding.
std::vector<uint8_t> scale_picture(const PixelView& picture, Size size);

}  // namespace zuno
