#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/result.h"

namespace zuno {

// What the header of an MP4 or MOV file says about its picture.
struct VideoInfo {
  std::optional<std::string> codec;  // the video track's four-character code; none without a video track
  double duration_secs = 0;
  uint32_t width = 0, height = 0;
  bool operator==(const VideoInfo&) const = default;
};

// Reads only the movie header, wherever it stands in the file. None for every other container, and for a file
// that cannot be read. Any thread.
std::optional<VideoInfo> probe_mp4(const std::filesystem::path& path);

// Writes the movie of a plain or fragmented MP4 into `destination` with its whole index in front, without
// touching the coded pictures and sound. On failure nothing is left at `destination`.
Result<> defragment_mp4(const std::filesystem::path& source, const std::filesystem::path& destination);

// The same for a film in any other container, without the second pass that brings the index to the front.
Result<> copy_as_mp4(const std::filesystem::path& source, const std::filesystem::path& destination);

}  // namespace zuno
