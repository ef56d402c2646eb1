#pragma once

#include <vector>

#include "state/app.h"

namespace zuno {

// Starts the check of these cues' sources on a thread of its own; it writes health and issues into the show.
// Call it whenever cues were added, replaced or loaded.
void spawn_input_check(App& app, std::vector<CuePtr> cues);

}  // namespace zuno
