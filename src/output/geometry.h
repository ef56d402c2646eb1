#pragma once

#include <string>
#include <utility>

#include "output/channels.h"

namespace zuno {

// Where a channel's picture lies. All of it comes from the channel's settings, its monitors and the console's
// Program tile; physical pixels.

struct OutputRect {
  Rect rect;
  bool placed = true;  // false: the monitor named in the settings is not there
  bool aside = false;  // beside the desktop, for recordings and streams only
};
// Called with the channel's lock held.
OutputRect compute_output_rect(const OutputChannel& channel, const ChannelState& state);

// The part of `area` that a picture of that aspect fills, centred.
Rect fit_aspect(Rect area, Aspect aspect);

Size compute_output_size(OutputChannel& channel);  // of the picture, at least 320 x 180
Rect compute_content_rect(OutputChannel& channel);  // of the picture, on the screen
Rect get_output_rect(OutputChannel& channel);       // of the whole output
std::pair<std::string, Rect> get_output_monitor_rect(OutputChannel& channel);

}  // namespace zuno
