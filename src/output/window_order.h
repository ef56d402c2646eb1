#pragma once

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

}  // namespace zuno
