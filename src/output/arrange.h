#pragma once

#include <string>

#include "output/channels.h"

namespace zuno {

// Lays all windows of a channel out on its screen, in their order, from its state. It only asks for it: one
// thread with an X connection of its own does the placing, reads the state then, and does several waiting
// requests of a channel at once. Any thread, never waits.
void arrange_output_windows(OutputChannel& channel);
void arrange_all_outputs(App& app);
// Waits until everything asked for so far stands on the screen; false after `limit`. Not on the UI thread.
bool wait_until_arranged(std::chrono::milliseconds limit = std::chrono::seconds(2));

// Whether the channel's windows lie above each other as arranged; true when there is nothing to check.
bool check_window_stacking(OutputChannel& channel);
// Body of the thread "zuno-zorder": puts outputs back in order that another window has disturbed. Ends with
// the program.
void zorder_guard_loop(App& app);

// The console's window when the output lies on it (no monitor chosen), else 0.
WindowId console_window_for(OutputChannel& channel);
bool is_overlay_window_needed(OutputChannel& channel);

}  // namespace zuno
