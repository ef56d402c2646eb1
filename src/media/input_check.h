#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/services.h"
#include "model/cue.h"

namespace zuno {

struct App;

struct InputFinding {
  CueHealth health = CueHealth::Ok;
  std::vector<std::string> issues;
  bool operator==(const InputFinding&) const = default;
};

// What is to be said about one input. `show` holds the cues that its layers may name. Reads files, and has the
// playable copy of a video made that needs one.
InputFinding check_input(const Cue& cue, const std::vector<CuePtr>& show);

// What arrives of a network input; given during set-up.
void set_live_status_reader(std::function<LiveInputStatus(const std::string& key)> reader);

// Checks a batch, writes each result into its cue as soon as it is known, and saves and publishes the show once
// at the end (also for an empty batch); inputs whose drive does not answer follow when it does. On a thread of its own:
// see spawn_input_check.
void run_input_check(App& app, const std::vector<CuePtr>& cues);

}  // namespace zuno
