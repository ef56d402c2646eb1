/*
 * Enters the operator's commands into the app by calling one function for each group, in a fixed
 * order, with the same `app`.
 */
#include "commands/commands.h"

namespace zuno {

void add_operator_commands(App& app) {
  add_switching_commands(app);
  add_screen_commands(app);
  add_overlay_commands(app);
  add_show_file_commands(app);
  add_input_commands(app);
  add_cue_edit_commands(app);
  add_layer_commands(app);
  add_stream_commands(app);
  add_settings_commands(app);
  add_input_view_commands(app);
  add_virtual_set_commands(app);
  add_multiview_commands(app);
}

}  // namespace zuno
