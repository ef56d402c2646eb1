#pragma once

#include <filesystem>

#include "base/result.h"
#include "media/image_file.h"

namespace zuno {

// TIFF files, which no page shows. Any thread.

Result<ImageSize> read_tiff_size(const std::filesystem::path& path);
// Writes an upright PNG of it, with its opacity and its colours' profile.
Result<> convert_tiff(const std::filesystem::path& path, const std::filesystem::path& png);

}  // namespace zuno
