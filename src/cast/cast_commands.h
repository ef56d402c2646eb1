#pragma once

#include "state/app.h"

namespace zuno {

// Makes App::cast and App::mix_cast. Before any command runs.
void set_up_cast(App& app);
// `cast_get`, `cast_set`, `cast_record`, `cast_name_preview` and `cast_open_folder`.
void add_cast_commands(App& app);

}  // namespace zuno
