#pragma once

#include <optional>
#include <string>

#include "model/cue.h"

namespace zuno {

// The path of one picture that stands for the cue; none for kinds that have no picture, and while it is still
// being made. Looks at the disk at most every few seconds for each cue, however often it is asked. Any thread
// that may read files.
std::optional<std::string> list_cue_thumbnails(const Cue& cue);

}  // namespace zuno
