#pragma once

#include <memory>
#include <vector>

#include "engine/services.h"

namespace zuno {

struct App;

// Makes App::engine and starts the thread "zuno-engine" with the output channels that exist now; starts the clock
// that tells overlay pages how far the video on their screen is; enters the command `video_stats`, by which the
// pages report their videos. Called once, by set-up.
Result<> start_engine(App& app, EngineServices services, const std::vector<std::shared_ptr<OutputChannel>>& outputs);

}  // namespace zuno
