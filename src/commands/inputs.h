#pragma once

#include <string>
#include <vector>

#include "state/app.h"

namespace zuno {

// Adds files, and the files of folders one level deep, at the end of the show; what nothing can show is counted
// and left out. Answers the number of cues added; they are in the show when this returns.
size_t add_source_files(App& app, const std::vector<std::string>& paths);

// Draws a picture ("gradient", "bars", anything else is a plain colour), stores it and adds it as an input.
Result<> add_generated_cue(App& app, const std::string& kind, const std::string& colour, const std::string& colour2,
                           const std::string& name);

}  // namespace zuno
