#pragma once

#include <vector>

#include "base/result.h"
#include "replay/replay_state.h"

namespace zuno {

// Joins events into one film without sound in the recordings folder, at this speed. Answers when the work has begun; how it
// goes is in the replay state. One at a time.
Result<> export_replay_highlights(App& app, const std::vector<ReplayItem>& items, double speed);

}  // namespace zuno
