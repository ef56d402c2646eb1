#pragma once

#include "output/channels.h"

namespace zuno {

// The one thread that places the windows of all channels, over an X connection that is not the UI thread's. Others ask it
// by arrange.h. During set-up.
void start_placing_windows();

// Whether the channel's windows stand as its state wants them now, and in their order.
bool check_window_stacking(OutputChannel& channel);
// Body of the thread "zuno-zorder": puts outputs back in order as soon as another window has disturbed them. Ends
// with the program.
void zorder_guard_loop(App& app);

}  // namespace zuno
