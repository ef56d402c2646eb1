#pragma once

#include "platform/window_tools.h"

namespace zuno {

// A program can leave its windows behind when it is killed, with what they showed last. This destroys all windows of the
// program that made this one; it must have ended. Without a window, those of every such program go. Any thread.
void destroy_left_windows(WindowId window = 0);

}  // namespace zuno
