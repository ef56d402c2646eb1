#pragma once

#include <string>

#include "devices/frame_input.h"
#include "network/live_input.h"

namespace zuno {

// Shows what comes from a source in the network as a live input, until `stop` is set: opens the connection, and opens it
// again whenever it's lost. `maker` ("NDI") and the source's name are for the operator, who reads in the channel's status
// what arrives or what is wrong.
void receive_frames(const std::string& maker, const std::string& source, const OpenFrameInput& open, const StopFlag& stop,
                    const LiveChannelPtr& channel);

}  // namespace zuno
