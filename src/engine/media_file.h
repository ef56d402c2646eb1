#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace zuno {

// Whether a cue's file can be played at all: a file (or a link to one) that is not empty. May wait for the disk.
Result<> check_media_file(const std::string& path);
// Whether the whole path names a file, whatever is in it.
bool is_file(const std::string& path);
// Whether a path or an address names music, by its ending.
bool is_sound_file(std::string_view source);

}  // namespace zuno
