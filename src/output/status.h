#pragma once

#include <string>
#include <vector>

#include "output/channels.h"

namespace zuno {

// One channel as the console shows it.
struct OutputStatus {
  bool same_screen = false;  // its monitor is the one that shows the console
  uint64_t ch = 0;
  std::string name;
  std::string label;  // of its Program window
  bool hidden = false;  // parked off every screen
  std::string mode;   // "monitor" or "window"
  std::string device;
  Rect rect;
  bool lost = false, released = false;
  CurtainMode curtain = CurtainMode::None;
  std::vector<MonitorInfo> monitors;
  OutputSettings settings;
  std::optional<std::string> warning;
  OverlaySlots overlays, overlays_pvw;
};

OutputStatus build_output_status(OutputChannel& channel);
// One per channel of the list, in its order.
std::vector<OutputStatus> collect_output_statuses(App& app);
// Compact text with the keys in declared order; and the list of all of them, as commands answer it.
void serialize_output_status(const OutputStatus& status, std::string& out);
std::string output_statuses_text(App& app);

// The events `output-status` (one channel; a virtual one sends nothing) and `outputs` (all) to the console.
void emit_output_status(OutputChannel& channel);
void emit_outputs(App& app);

// Changes that refresh the channel's pages, windows and status.
void apply_output_settings(OutputChannel& channel, const OutputSettings& settings);
void set_output_released(OutputChannel& channel, bool on);
// Takes over the layout of an edited cue that is on Program or in an overlay slot.
void refresh_output_for_cue(OutputChannel& channel, const Cue& cue);

}  // namespace zuno
