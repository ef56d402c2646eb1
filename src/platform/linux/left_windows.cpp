/*
 * Has the X server close down the client that made a window or, for window 0, free what ended
 * clients left in RetainTemporary mode.
 */
#include "platform/left_windows.h"

#include "platform/linux/x11_display.h"

namespace zuno {

void destroy_left_windows(WindowId window) {
  const auto display = x11::shared_display();
  if (!display) return;
  xcb_kill_client(display->connection(), window ? static_cast<uint32_t>(window) : uint32_t{XCB_KILL_ALL_TEMPORARY});
  display->finish();
}

}  // namespace zuno
