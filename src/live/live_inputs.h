#pragma once

#include <memory>
#include <string>

#include "base/result.h"
#include "engine/services.h"
#include "model/cue.h"

namespace zuno {

struct App;

// Which receiver runs for which input: one for each live key (model/live_key.h). Those of the network listen from the
// moment their cue is in the show, the others start with the first who wants to show them. It ends when its cue is gone
// and no screen shows it any more; a sender that breaks off does not end it.

// The address from which pages play the input. May wait a moment; several may ask at once.
Result<std::string> start_live_input(App& app, const Cue& cue);
// Keeps the input's receiver at work as long as the handle lives, also when its cue is gone and no screen shows it: it is
// being recorded.
using LiveInputUse = std::shared_ptr<const void>;
LiveInputUse keep_live_input(const std::string& key);
// What arrives, or what is wrong. Never waits.
LiveInputStatus get_live_input_status(const std::string& key);

// What other features ask, and the thread that looks after the receivers.
void add_live_services(App& app, EngineServices& services);
void start_live_inputs(App& app);

}  // namespace zuno
