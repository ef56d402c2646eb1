#pragma once

#include <functional>

#include "base/json.h"

namespace zuno {

struct App;

// What the console shows about recordings, streams and sends; also the payload of the event `cast`.
Json build_cast_state(App& app);
// Features enter what they have to say there. During set-up; called on any thread, and must not wait.
void add_to_cast_state(std::function<void(Json& state)> add);
// Tells the console at once.
void emit_cast_state(App& app);

// The body of the thread "zuno-cast-status": sends `cast` to the console every second while anything runs, and once
// more after the last has ended.
void run_cast_status_thread(App& app);

}  // namespace zuno
