#pragma once

#include <atomic>
#include <string>

#include "replay/input_files.h"

namespace zuno {

// Records a live input, from its packets as they come, until it is stopped: the body of a thread "zuno-iso". While the
// sender is away the last picture stands; one that returns in another format goes into the next file.
void record_live_input(const std::string& key, InputFiles& files, const std::atomic<bool>& stop);

}  // namespace zuno
