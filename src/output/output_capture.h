#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "output/channels.h"
#include "platform/window_picture.h"

namespace zuno {

// The windows that make up the output's picture at this moment, without the bars around it; none while it is drawn
// nowhere. `clean`: without overlays and curtain. Any thread, never waits.
std::optional<WindowPicture> find_output_picture(OutputChannel& channel, bool clean = false);
// What the output shows at this moment, in at most that size (never enlarged); none when it is drawn nowhere. Any
// thread.
std::optional<BgraImage> capture_output(OutputChannel& channel, int32_t max_width, int32_t max_height);
std::optional<std::vector<uint8_t>> capture_output_jpeg(OutputChannel& channel, int32_t max_width, int32_t max_height);
// The same in the output's own size, with the bars; none when its windows don't stand at their place.
std::optional<BgraImage> capture_whole_output(OutputChannel& channel);

// For whoever records or sends the output. While somebody holds the answer, an output that no monitor shows is drawn
// beside the desktop, in the largest size asked for, and not in the console's small tile. Waits until it is.
std::shared_ptr<void> draw_in_full_size(const ChannelPtr& channel, Size size);

}  // namespace zuno
