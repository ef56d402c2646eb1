#pragma once

#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "replay/replay_state.h"

namespace zuno {

// Marks moments of the show and keeps them. Any thread; the console is told after each change.

// "in", "out", or "last": the last `seconds`. May wait for the disk.
Result<> mark_replay_event(App& app, std::string_view kind, double seconds);
// The newest without an id. One that is not there changes nothing.
void toggle_replay_star(App& app, std::optional<uint32_t> id);
void delete_replay_event(App& app, uint32_t id);

// The events of a queue or an export, oldest first, each from the view chosen for its id.
using AngleChoices = std::vector<std::pair<uint32_t, uint64_t>>;
std::vector<ReplayItem> collect_replay_events(bool highlights_only, const AngleChoices& choices);

}  // namespace zuno
