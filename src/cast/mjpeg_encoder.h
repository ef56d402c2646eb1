#pragma once

#include "platform/video_encoder.h"

namespace zuno {

// Motion JPEG on several threads: each picture is an image of its own, and packets come out in the order of the
// pictures, some calls later. `encode` waits only when the threads fall behind.
Result<std::unique_ptr<VideoEncoder>> open_mjpeg_encoder(uint32_t width, uint32_t height, uint32_t kbps);

}  // namespace zuno
