#pragma once

#include <optional>
#include <string>

#include "model/cue.h"

namespace zuno {

// The path of one picture that stands for the cue; none for kinds that have no picture, and while it is still
// being made. Looks at the disk at most every few seconds for each cue, however often it is asked, and waits for it only
// a moment: one that is found later, on a slow drive, comes with the next question. Any thread that may wait so long.
std::optional<std::string> list_cue_thumbnails(const Cue& cue);

}  // namespace zuno
