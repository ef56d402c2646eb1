#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "model/cue.h"
#include "replay/input_files.h"

namespace zuno {

struct App;

// Starts the input's receiver, trying on until it is stopped: whoever has its port may let go of it. `failed` is told each
// new reason. False when it never started.
bool start_receiver(App& app, const Cue& cue, const std::atomic<bool>& stop, const std::function<void(const std::string&)>& failed);

// Records a live input, from its packets as they come, until it is stopped: the body of a thread "zuno-iso". While the
// sender is away the last picture stands; one that returns in another format goes into the next file.
void record_live_input(const std::string& key, InputFiles& files, const std::atomic<bool>& stop);

}  // namespace zuno
