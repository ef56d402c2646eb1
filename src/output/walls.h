#pragma once

#include <array>
#include <functional>
#include <memory>
#include <string_view>

#include "model/settings.h"
#include "platform/window_tools.h"

namespace zuno {

struct App;

// Two monitor walls for the operator, the crew or an LED wall: Preview, Program and the inputs, with clock, levels and
// what is being recorded. Each stands in a window or fills a monitor, as its settings say; the first may also take the
// place of Program on a screen of the show, and be recorded. A wall keeps its window for as long as it is needed.

struct Wall {
  std::string_view label, title;
  MultiviewCfg AppSettings::*settings;
};
inline constexpr std::array<Wall, 2> walls{{{"multiview", "Zuno Multiview", &AppSettings::multiview},
                                            {"multiview2", "Zuno Multiview 2", &AppSettings::multiview2}}};

// Opens the walls of the last time, and has them follow the monitors and screens that come and go.
void start_walls(App& app);

// The following wait for windows: not on the UI thread.

// Changes what is stored of a wall, and brings its window in line.
void change_wall(App& app, const Wall& wall, const std::function<void(MultiviewCfg&)>& change);
void apply_wall(App& app, const Wall& wall);  // the window alone

// While somebody holds the answer, the first wall can be recorded, also when it is switched off. Waits until it shows
// pictures.
std::shared_ptr<void> hold_first_wall(App& app);
bool is_first_wall_held();
// Its window; 0 while it has no whole picture, as it is on its way to another place.
WindowId first_wall_window();

// It stands on a screen of the show, whatever its own settings say.
bool is_on_screen_of_show(const Wall& wall);

}  // namespace zuno
