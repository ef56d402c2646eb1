#pragma once

#include <string_view>

#include "containers/container_writer.h"
#include "platform/video_encoder.h"

namespace zuno {

// "ProRes 422 HQ", as editors know it.
std::string_view prores_name(ProResProfile profile);

// ProRes 422 on threads of its own: `encode` never waits, a picture's packet comes out of a later call. While the
// threads cannot keep up, the last frame is repeated in place of the pictures they have no time for.
Result<std::unique_ptr<VideoEncoder>> open_prores_encoder(uint32_t width, uint32_t height, ProResProfile profile);

}  // namespace zuno
