#pragma once

#include <vector>

#include "output/channels.h"

namespace zuno {

// Where the windows of a channel belong at this moment, worked out from its state.
struct WindowOrder {
  struct Place {
    WindowId window;
    Rect rect;
  };
  std::vector<Place> shown;  // from the bottom up
  std::optional<Rect> on_screen;  // the output's rectangle; none while it is released or lost
  WindowId anchor = 0;       // they stand directly above this window; 0: above everything
  std::vector<WindowId> parked;  // out of sight, but drawing on: they may be wanted at once
  std::vector<WindowId> hidden;
  Place preview_page{};  // over the console's Preview tile; no window: none is shown there
  WindowId console = 0;
};

WindowOrder find_window_order(OutputChannel& channel);

}  // namespace zuno
