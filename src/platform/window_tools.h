#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/geometry.h"
#include "base/result.h"

namespace zuno {

// Native windows of this and of other programs. Everything here goes over X connections of its own, so any
// thread may call it and none of it waits for the UI thread. Without a display, and for a window that is gone,
// nothing happens.
using WindowId = uint64_t;  // an X11 window; 0 = none

enum class Placement {
  MoveOnly,    // neither shown nor restacked
  Topmost,     // raised above everything and shown
  AboveOther,  // directly above the reference window, and shown
  BelowOther,  // directly below the reference window, and shown
};

// Moves, sizes and stacks in one step. Never gives the window the focus. Done when it returns, as hide_window.
void place_window(WindowId window, Rect rect, Placement placement, WindowId reference = 0);
void hide_window(WindowId window);
// Gives the window the keyboard and raises it.
void bring_to_front(WindowId window);
// The keyboard alone, for a window that no window manager looks after.
void give_keyboard(WindowId window);
// Lets the window paint, and be captured, also where no monitor shows it.
void keep_window_painting(WindowId window);
// Has the window draw all that it shows once more.
void repaint_window(WindowId window);

bool window_exists(WindowId window);
bool is_window_shown(WindowId window);  // mapped, and on the screen: output windows at rest lie far outside it
std::optional<Rect> get_window_rect(WindowId window);
WindowId get_child_window(WindowId window);
// The process that the window says it belongs to.
std::optional<int> get_window_process(WindowId window);

// For each window, in the order given: its place in the stack (0 = topmost), or none when it is not found.
std::vector<std::optional<uint32_t>> list_top_windows(const std::vector<WindowId>& windows);
// What lies over the window and belongs to other programs, though no window manager looks after it: notices, menus.
std::vector<WindowId> list_popups_over(WindowId window);
// Waits until some window was moved, shown, hidden or restacked, by whomever; false after `limit`. One thread.
bool wait_for_window_change(std::chrono::milliseconds limit);

struct CapturableWindow {
  WindowId window;
  std::string title;
};
std::vector<CapturableWindow> list_capturable_windows();

struct WindowSearch {
  std::vector<std::string> classes;
  std::string title_part;  // lower case; empty matches every title
  std::optional<int> process;
};
WindowId find_window(const WindowSearch& search);

// One line for each visible window that overlaps the area, topmost first.
std::string describe_windows_in_rect(Rect area);

// A compositing manager runs: without one, transparent windows paint black.
bool has_compositing_manager();

// A hidden window that a foreign window (a slide show) can be put into, with a thread of its own, so that a hung
// program holds up nothing else.
struct HostWindow {
  WindowId window = 0;
};
Result<HostWindow> create_host_window(const std::string& title);
void close_host_window(WindowId host);
// Places the host and its child. Waits 250 ms at most; a busy host does it later.
void request_host_placement(WindowId host, Rect rect, Placement placement, WindowId reference = 0);
// The host goes on showing what is in it now, also when its child ends, until it gets another one.
void freeze_host_window(WindowId host);
// Makes `window` the host's only child, filling it; an earlier child is parked off screen.
Result<> embed_in_host_window(WindowId host, WindowId window);

// The process that the window names as its own; 0 when there is none.
int process_of_window(WindowId window);
// Whether the window's program answers within 300 ms.
bool is_window_responsive(WindowId window);
// Ends a process and waits up to 5 s for it.
Result<> kill_process(int process);

// Pixels, 32 bits each in the order blue, green, red, unused; rows top-down without padding.
struct BgraImage {
  std::vector<uint8_t> bytes;
  uint32_t width = 0, height = 0;
};
// What the screen shows in the area, scaled to the size asked; none for an empty area. What lies outside every
// monitor is black.
std::optional<BgraImage> grab_screen_rect(Rect area, int32_t width, int32_t height);

}  // namespace zuno
