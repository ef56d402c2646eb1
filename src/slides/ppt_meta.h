#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/geometry.h"
#include "base/result.h"

namespace zuno {

// What is known of a presentation, kept as meta.json beside the pictures of its slides ("1.png", ...).
struct PptMeta {
  uint32_t slides = 0;
  std::vector<uint32_t> clicks;                     // click steps of each slide
  std::vector<std::pair<std::string, bool>> fonts;  // name; embedded
  std::vector<std::string> links;
  uint32_t thumbs_done = 0;  // slides 1 to this number have had their turn
  double aspect = 16. / 9;
  int32_t width = 0;  // of the pictures
  std::vector<uint32_t> hidden;  // numbers of the slides that are not meant for the audience
  bool operator==(const PptMeta&) const = default;
};

// The size of the slide pictures: as wide as a 1080p screen, or as high.
Size slide_picture_size(double aspect);
bool is_complete(const PptMeta& meta);

std::optional<PptMeta> read_ppt_meta(const std::filesystem::path& folder);
Result<> write_ppt_meta(const std::filesystem::path& folder, const PptMeta& meta);

}  // namespace zuno
