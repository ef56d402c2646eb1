#pragma once

#include <string>
#include <vector>

#include "base/record.h"
#include "output/channels.h"

namespace zuno {

// One channel as the console shows it.
struct OutputStatus {
  struct Monitor {
    std::string device;
    int32_t x = 0, y = 0, w = 0, h = 0;
    bool primary = false;
    bool operator==(const Monitor&) const = default;
  };
  using Slots = std::vector<std::optional<OverlayItem>>;  // always eight

  bool same_screen = false;  // its monitor shows the console, or a part of the same picture
  bool in_tile = false;      // the console's Program tile is its place
  uint64_t ch = 0;
  std::string name;
  std::string label;    // of its Program window
  bool hidden = false;  // parked off every screen
  bool aside = false;   // drawn beside the desktop, for recordings and streams
  std::string mode;     // "monitor" or "window"
  std::string device;
  Rect rect;
  bool lost = false, released = false;
  std::string curtain;
  std::vector<Monitor> monitors;
  std::string console_monitor;  // the device of the one on which the console stands; empty when there is none
  OutputSettings settings;
  std::optional<std::string> warning;
  Slots overlays, overlays_pvw;
  bool operator==(const OutputStatus&) const = default;
};
const JsonShape& json_shape(const OutputStatus::Monitor*);
const JsonShape& json_shape(const OutputStatus*);

// The monitor that shows most of the console; one without a name when there is none.
MonitorInfo find_console_monitor(const std::vector<MonitorInfo>& monitors);
OutputStatus build_output_status(OutputChannel& channel);
// One per channel of the list, in its order. record_to_text writes the list as the pages know it.
std::vector<OutputStatus> collect_output_statuses(App& app);

// The events `output-status` (one channel; a virtual one sends nothing) and `outputs` (all) to the console.
void emit_output_status(OutputChannel& channel);
void emit_outputs(App& app);
// The event `released` to the Program page, which is silent while the screen is off its monitor.
void emit_released(OutputChannel& channel);

}  // namespace zuno
