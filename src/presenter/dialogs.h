#pragma once

#include <sys/types.h>
#include <xcb/xcb.h>

namespace zuno {

// Closes every window that this process has on the desktop by itself, as its title bar would. The office opens some that
// no setting prevents ("Could not load all ..."), and answers nothing until somebody has. Its shows lie in windows of ours.
void close_dialogs(xcb_connection_t* connection, pid_t process);

}  // namespace zuno
