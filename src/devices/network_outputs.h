#pragma once

#include "devices/frame_output.h"

namespace zuno {

// Sources in the network that receivers find by their name. Both fail with the reason when their library is missing.
Result<std::unique_ptr<FrameOutput>> open_ndi_output(const std::string& name, const FrameFormat& format);
Result<std::unique_ptr<FrameOutput>> open_omt_output(const std::string& name, const FrameFormat& format);

}  // namespace zuno
