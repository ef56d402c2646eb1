#pragma once

#include "base/result.h"

namespace zuno {

struct App;

// Looks after the slide show on air and the engine: a slide show that hangs is started again and comes back at its
// slide, with its last picture on the screen until then. A second thread steps in when the first one gets stuck itself.
Result<> start_watchdog(App& app);

// The command `ppt_force_restart`.
void add_watchdog_commands(App& app);

}  // namespace zuno
