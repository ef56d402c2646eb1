#pragma once

#include <string>
#include <vector>

#include "base/geometry.h"

namespace zuno {

struct MonitorInfo {
  std::string device;  // the X server's name for it
  Rect rect;           // the whole monitor, physical pixels
  bool primary = false;
  bool operator==(const MonitorInfo&) const = default;
};

// Every connected monitor in the system's order; exactly one is primary. Any thread; empty without a display.
std::vector<MonitorInfo> list_monitors();

}  // namespace zuno
