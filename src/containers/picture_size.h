#pragma once

#include <cstdint>
#include <optional>

#include "base/geometry.h"
#include "containers/annexb.h"

namespace zuno {

// What the sequence parameter set of H.264 or HEVC says of its pictures.
struct PictureShape {
  Size size;                                // in pixels, as far as they are shown
  uint32_t pixel_width = 1, pixel_height = 1;  // of one pixel, in proportion; only of H.264
  bool names_colours = false;               // the same
};
// None when it is damaged.
std::optional<PictureShape> picture_shape(ByteSpan sequence_parameters, bool hevc);
std::optional<Size> picture_size(ByteSpan sequence_parameters, bool hevc);

}  // namespace zuno
