#pragma once

#include <functional>
#include <vector>

#include "output/channels.h"

namespace zuno {

// Where the windows of a channel belong at this moment, worked out from its state.
struct WindowOrder {
  struct Place {
    WindowId window;
    Rect rect;
    bool operator==(const Place&) const = default;
  };
  std::vector<Place> shown;  // from the bottom up
  std::optional<Rect> on_screen;  // the output's rectangle; none while it is not to be seen
  WindowId anchor = 0;       // they stand directly above this window; 0: above everything
  std::vector<Place> parked;  // out of sight, but drawing on for the place that they have when seen: they may be wanted at once
  std::vector<WindowId> hidden;
  Place preview_page{};  // over the console's Preview tile; no window: none is shown there
  Place monitor{};       // over its Program tile, showing what the audience sees; the same
  WindowId console = 0;

  bool operator==(const WindowOrder&) const = default;
};

WindowOrder find_window_order(OutputChannel& channel);

// The console's window when the output lies on it (no monitor chosen), else 0.
WindowId console_window_for(OutputChannel& channel);
bool is_overlay_window_needed(OutputChannel& channel);
// Whether there is something drawn on the channel, or the operator is about to; given during set-up.
void set_ink_test(std::function<bool(const OutputChannel&)> is_ink_active);

}  // namespace zuno
