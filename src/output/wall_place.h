#pragma once

#include <optional>
#include <string>
#include <vector>

#include "model/settings.h"
#include "platform/monitors.h"

namespace zuno {

struct WallPlace {
  Rect rect;
  bool framed = false;  // an ordinary window
  bool operator==(const WallPlace&) const = default;
};

// Out of sight, where the wall draws on and can be recorded.
constexpr WallPlace parked_wall{{-24000, -20000, 1920, 1080}};

// Where a wall belongs that is not off; parked when its monitor is missing. `standing`: where it is now. `screens`: the
// monitors on which the audience sees a screen of the show; a wall chooses none of these by itself.
WallPlace find_wall_place(const MultiviewCfg& settings, const std::vector<MonitorInfo>& monitors,
                          std::optional<Rect> standing, const std::vector<std::string>& screens);

}  // namespace zuno
