#pragma once

#include <memory>

#include "base/geometry.h"
#include "base/result.h"
#include "platform/video_encoder.h"

namespace zuno {

// The encoder of pictures that are shown as a live input: as sharp as their size needs, and whoever joins waits a second
// at most.
Result<std::unique_ptr<VideoEncoder>> open_live_encoder(Size size, uint32_t fps);

// Larger pictures are made to fit before they are encoded: that would take more than a core.
inline constexpr Size largest_live_picture{1920, 1080};

}  // namespace zuno
