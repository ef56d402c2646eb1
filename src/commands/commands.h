#pragma once

#include "state/app.h"

namespace zuno {

// Enters the operator's commands that belong to no single feature: the road from Preview to Program, the
// screens, the list of inputs, show files and the console's picture of it all.
void add_operator_commands(App& app);

// The groups it consists of, one file each.
void add_switching_commands(App& app);
void add_screen_commands(App& app);
void add_overlay_commands(App& app);
void add_show_file_commands(App& app);
void add_input_commands(App& app);
void add_cue_edit_commands(App& app);
void add_layer_commands(App& app);
void add_stream_commands(App& app);
void add_settings_commands(App& app);
void add_input_view_commands(App& app);
void add_virtual_set_commands(App& app);
void add_multiview_commands(App& app);

}  // namespace zuno
