#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "base/geometry.h"
#include "base/result.h"
#include "platform/window_tools.h"

namespace zuno {

// Pictures of pages, on their way between the renderer, the disk and the screens. Any thread.

// A picture of that shape as large as fits the box, at least 1 × 1.
Size fit_size(double width, double height, Size box);

// Quality 92 with full colour resolution: text stays sharp.
Result<std::vector<uint8_t>> encode_page_jpeg(const BgraImage& picture);
// The bytes of a file that begins and ends as a JPEG does: a torn one is an error.
Result<std::vector<uint8_t>> read_page_jpeg(const std::filesystem::path& path);
Result<BgraImage> decode_page_jpeg(const std::vector<uint8_t>& bytes);

}  // namespace zuno
