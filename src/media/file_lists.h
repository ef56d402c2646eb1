#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "model/cue.h"

namespace zuno {

// A list cue plays several files in turn: pictures (kind "photos"), or films and sounds (every other kind).

// By the file's ending.
bool is_list_media(bool media_list, std::string_view path);

// Written beside a real file and named like it: by macOS on sticks ("._talk.pptx"), by an office while it is open
// ("~$talk.pptx").
bool is_companion_file(std::string_view path);

// The files of a folder that suit such a list, by name without regard to case; the error is the system's.
Result<std::vector<std::string>> list_folder(const std::string& folder, bool media_list);

// The files of the cue's list in the order in which they play. A shuffled list has the same order every time.
std::vector<std::string> build_list_play_order(const Cue& cue);

}  // namespace zuno
