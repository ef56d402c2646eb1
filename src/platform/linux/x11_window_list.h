#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/geometry.h"
#include "platform/linux/x11_display.h"

namespace zuno::x11 {

// A child of the root window as the server stacks it: a managed window's frame, or a window without a manager.
struct TopWindow {
  xcb_window_t window;
  Rect rect;
  bool unmanaged;  // override-redirect; frames may be so, too
};
std::vector<TopWindow> visible_top_windows(const Display& display);  // topmost first

std::vector<xcb_window_t> children_of(const Display& display, xcb_window_t parent);  // topmost first
// The ancestor right below the root (the window itself when it has no frame); 0 when the window is gone.
xcb_window_t top_level_of(const Display& display, xcb_window_t window);
// The program's window inside a frame, or the frame itself.
xcb_window_t client_in(const Display& display, xcb_window_t frame);

std::optional<int> process_of(const Display& display, xcb_window_t window);
std::string title_of(const Display& display, xcb_window_t window);
std::vector<std::string> classes_of(const Display& display, xcb_window_t window);

}  // namespace zuno::x11
