#pragma once

#include <cstddef>

#include "base/json.h"
#include "base/result.h"

namespace zuno {

struct App;

// Records every camera, network input and screen capture that is marked for it ("ISO"), each into files of its own beside
// Program's. What is recorded goes on when its cue is removed or another show is opened. Any thread may call these,
// without a page; starts and stops wait for each other.

// Starts what is marked and not recorded yet, or ends all. Answers how many inputs are recorded then; what fails is in the
// log. `tied`: the recording of Program started it, and ends it.
size_t start_stop_iso(App& app, bool start, bool tied);
// Whether the last start was by the recording of Program.
bool is_iso_tied();
bool is_iso_recording();
// One object for each input: `id`, `name`, `path`, `bytes`, and `error`, why its recording has ended.
Json list_iso_recorders();

// The console's button. Answers the cast state, or why nothing started.
Result<Json> run_cast_iso(App& app, bool on);

// Also lets recordings of Program start and end it.
void add_iso_recording(App& app);

}  // namespace zuno
