#pragma once

#include <cstdint>

namespace zuno {

// What this process has on the display: windows, pixmaps, cursors and the like. A picture that nobody frees shows here,
// as the display's own process holds it.
struct DisplayUsage {
  uint32_t resources = 0;
  double pixmap_mb = 0;
};
// Zeros when the display doesn't tell. Any thread.
DisplayUsage sample_display_usage();

}  // namespace zuno
