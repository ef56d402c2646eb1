#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "output/channels.h"

namespace zuno {

// What the output shows at this moment, as a JPEG of at most that size (never enlarged); none when it cannot be
// seen. Any thread.
std::optional<std::vector<uint8_t>> capture_output_jpeg(OutputChannel& channel, int32_t max_width, int32_t max_height);
// Whether the screen shows the output at its place by now: what lies there while it is released, lost or only just
// coming is the desktop.
bool is_on_screen(OutputChannel& channel);
// The picture's rectangle when it may be taken from the screen.
std::optional<Rect> get_capturable_program_rect(OutputChannel& channel);
// Whether something else than the output lies over that area. An output on a monitor of its own never is.
bool is_output_area_obscured(OutputChannel& channel, Rect area);
// A multiview window lies over outputs on purpose: it does not count as one. 0 = none.
void set_multiview_window(WindowId window);

}  // namespace zuno
