#pragma once

#include <cstdint>

#include "base/result.h"

namespace zuno {

struct App;

// Keeps the last seconds of Program, and of the inputs chosen as angles, in memory.
// Starts it or ends it, and tells the console. The events stay.
Result<> start_stop_replay(App& app, bool on);
bool is_replay_running(App& app);

// After a change of the settings: another length keeps what is there, and angles that stay go on without a gap.
void follow_replay_settings(App& app);

// Bytes that the buffer of Program takes once it is full, with the settings as they are.
uint64_t replay_memory(App& app);

}  // namespace zuno
