#pragma once

#include "base/json.h"
#include "base/result.h"

namespace zuno {

struct App;

// The console's replay dialog, and the replay functions of keys, triggers, scripts and remote controls.
void add_replay_commands(App& app);

// What a remote control means by a speed or a time: "0.25". `usual` for everything that is no number above 0.
double parse_replay_number(std::string_view text, double usual);

}  // namespace zuno
