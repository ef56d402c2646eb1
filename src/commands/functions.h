#pragma once

#include "state/app.h"

namespace zuno {

// Enters the functions that end where the console's own commands do, and the page command `function_run`. Those of a
// single feature (titles, cameras, replay) are entered by that feature.
void add_operator_functions(App& app);

// The groups it consists of, one file each.
void add_program_functions(App& app);
void add_overlay_functions(App& app);
void add_console_functions(App& app);
void add_layout_functions(App& app);
void add_mixer_functions(App& app);
void add_recording_functions(App& app);

}  // namespace zuno
