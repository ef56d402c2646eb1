#pragma once

#include <string_view>

#include "base/geometry.h"
#include "model/settings.h"
#include "platform/monitors.h"

namespace zuno {

struct App;

// Two monitor walls for the operator, the crew or an LED wall: Preview, Program and the inputs, with clock, levels and
// what is being recorded. Each stands in a window or fills a monitor, as its settings say.

struct WallPlace {
  Rect rect;
  bool framed = false;  // an ordinary window
};
// None for a wall that is off or whose monitor is missing. `standing`: where it is now. `screens`: the monitors on which
// the audience sees a screen of the show; a wall chooses none of these by itself.
std::optional<WallPlace> find_wall_place(const MultiviewCfg& settings, const std::vector<MonitorInfo>& monitors,
                                         std::optional<Rect> standing, const std::vector<std::string>& screens);

// Opens the walls of the last time, and has them follow the monitors that come and go.
void start_multiviews(App& app);
// The operator closes the window with this label; nothing happens when it is no wall.
void switch_multiview_off(App& app, std::string_view label);

}  // namespace zuno
