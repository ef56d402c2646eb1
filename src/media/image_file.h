#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "base/result.h"

namespace zuno {

struct ImageSize {
  uint32_t width = 0, height = 0;
  bool operator==(const ImageSize&) const = default;
};

// The size of a picture, from its header alone. The format is known by the content, whatever the file's name.
Result<ImageSize> read_image_size(const std::filesystem::path& path);

// The file that a page can show: the file itself, or a copy made on first use: a PNG for a TIFF, a smaller one for a
// picture that would fill the memory.
Result<std::filesystem::path> get_displayable_image(const std::filesystem::path& path);

}  // namespace zuno
