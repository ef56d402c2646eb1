#pragma once

#include <vector>

#include "base/uuid.h"
#include "network/live_channel.h"

namespace zuno {

struct App;

// Pictures of this computer's cameras as replay angles. Only a page can open such a camera: the console's encodes those
// that are wanted and sends every picture here, where each camera is a live channel like any network input.

// All that are wanted from now on, by their inputs. The others end, and those that run already go on without a gap.
void want_camera_pictures(const std::vector<Uuid>& inputs);
// Null when it is not wanted. Closed once it is wanted no more.
LiveChannelPtr camera_pictures(const Uuid& input);

void add_camera_picture_commands(App& app);

}  // namespace zuno
