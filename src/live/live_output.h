#pragma once

#include <memory>
#include <string>

#include "base/result.h"
#include "cast/video_settings.h"
#include "network/live_channel.h"

namespace zuno {

class CastEngine;  // cast/cast_engine.h

// Pictures that the program makes itself, shown as a live input: another screen's Program, the return picture of a call.
struct LiveOutput {
  std::string pipeline;  // its name in the engine
  std::string label;     // stands in the channel's status, before the size
  uint32_t fps = 30;
  VideoEncodeSettings video;
  std::shared_ptr<void> source = {};  // what must stay as long as it runs (cast/capture_sources.h)
};

// Runs until the engine's pipeline of that name is stopped. The channel gets no sound.
Result<> start_live_output(CastEngine& engine, const LiveOutput& output, LiveChannelPtr channel);

}  // namespace zuno
