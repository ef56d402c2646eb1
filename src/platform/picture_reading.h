#pragma once

#include <filesystem>

#include "base/result.h"
#include "platform/window_tools.h"

namespace zuno {

// A picture file of any format that the pages show, in full size. Any thread.
Result<BgraImage> read_picture(const std::filesystem::path& picture);

}  // namespace zuno
