#pragma once

#include <optional>

#include "output/channels.h"

namespace zuno {

// Where a channel's picture lies. All of it comes from the channel's settings, its monitors and the console's
// Program tile; physical pixels.

struct OutputRect {
  Rect rect;
  bool placed = true;  // false: the monitor named in the settings is not there
  bool aside = false;  // beside the desktop, for recordings, streams and monitor walls only
};
// Called with the channel's lock held.
OutputRect compute_output_rect(const OutputChannel& channel, const ChannelState& state);
// Whether the console's Program tile is its place, while the console works on it.
bool belongs_in_tile(const ChannelState& state);
// The monitor that the settings name, if it is there.
std::optional<Rect> chosen_monitor(const ChannelState& state);

// The part of `area` that a picture of that aspect fills, centred.
Rect fit_aspect(Rect area, Aspect aspect);

Size compute_output_size(OutputChannel& channel);  // of the picture, at least 320 x 180
Rect compute_content_rect(OutputChannel& channel);  // of the picture, on the screen
Rect get_output_rect(OutputChannel& channel);       // of the whole output
// What it has of the desktop, also while something else is shown there; none in the console's tile, or without its monitor.
std::optional<Rect> get_output_monitor_rect(OutputChannel& channel);

}  // namespace zuno
