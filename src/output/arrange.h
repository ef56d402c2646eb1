#pragma once

#include <chrono>
#include <functional>

#include "output/channels.h"

namespace zuno {

// Lays all windows of a channel out on its screen, in their order, from its state. It only asks for it: one
// thread does all the placing, over an X connection that is not the UI thread's; it reads the state when it gets
// to it, and does several waiting requests of a channel at once. Any thread, never waits.
void arrange_output_windows(OutputChannel& channel);
void arrange_all_outputs(App& app);
// Waits until everything asked for so far stands on the screen; false after `limit`. Not on the UI thread.
bool wait_until_arranged(std::chrono::milliseconds limit = std::chrono::seconds(2));

// Whether the channel's windows stand as its state wants them now, and in their order.
bool check_window_stacking(OutputChannel& channel);
// Body of the thread "zuno-zorder": puts outputs back in order as soon as another window has disturbed them. Ends
// with the program.
void zorder_guard_loop(App& app);

// The console's window when the output lies on it (no monitor chosen), else 0.
WindowId console_window_for(OutputChannel& channel);
bool is_overlay_window_needed(OutputChannel& channel);
// Whether there is something drawn on the channel, or the operator is about to; given during set-up.
void set_ink_test(std::function<bool(const OutputChannel&)> is_ink_active);

}  // namespace zuno
