#pragma once

#include <optional>

#include "base/geometry.h"
#include "containers/annexb.h"

namespace zuno {

// The size in which pictures are shown, as their sequence parameter set says (H.264 or HEVC); none when it is damaged.
std::optional<Size> picture_size(ByteSpan sequence_parameters, bool hevc);

}  // namespace zuno
