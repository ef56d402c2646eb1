#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "base/result.h"

namespace zuno {

// What a look at the beginning of a media file says about playing it in a page, apart from its pictures' codec.
struct MediaProbe {
  double duration_secs = 0;  // 0 when only reading on would tell
  uint32_t width = 0, height = 0;
  bool see_through = false;       // what lies behind its pictures is seen; no copy has that
  std::string foreign_container;  // its name, when the pages do not open such files, whatever is inside
  std::string silent_sound;       // its codec, when the pages play the file without it, or not at all because of it
  bool stopped_by_sound = false;  // the latter
  std::string codec;              // of the pictures in an MP4 or MOV file: its four-character code
};

// Why nobody plays a film that was bought or lent.
Error encrypted_film();

// Fails for a file that nobody can play. Any thread.
Result<MediaProbe> probe_media(const std::filesystem::path& path);

}  // namespace zuno
