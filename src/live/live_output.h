#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/guarded.h"
#include "base/result.h"
#include "model/screen_id.h"
#include "network/live_channel.h"
#include "network/live_muxer.h"

namespace zuno {

struct App;

// The Program of a screen in this size.
struct ScreenPicture {
  ScreenId window;
  uint32_t width, height, kbps;
};

// Shows a screen as a live input: to another screen, to the guest of a call. Whoever wants the same picture shares one
// encoder. `label` stands in the channel's status, before the size. Runs until the engine `mix_cast` stops the pipeline
// `name`; the channel gets no sound. One that follows another in the same channel gets its muxer, as players go on in the
// time that they know. May wait for windows.
Result<> start_live_output(App& app, const std::string& name, const std::string& label, const ScreenPicture& picture,
                           LiveChannelPtr channel,
                           std::shared_ptr<Guarded<LiveMuxer>> muxer = std::make_shared<Guarded<LiveMuxer>>());

}  // namespace zuno
