#include "live/mix_input.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "live/live_output.h"
#include "output/channels.h"
#include "state/app.h"

namespace zuno {

namespace {

CastEngine& mix_engine(App& app) {
  static CastEngine* engine = [&app] {
    auto* made = new CastEngine;  // its threads use it until the process ends
    made->set_capture_resolver([&app](const std::string& source) { return resolve_capture_target(app, source); });
    return made;
  }();
  return *engine;
}

uint64_t screen_of(std::string_view source) {
  return read_unsigned(source.substr(4), UINT64_MAX).value_or(0);
}

}  // namespace

MixInput::~MixInput() {
  if (!pipeline_.empty()) engine_.stop_pipelines({pipeline_});
}

Result<MixInput> open_mix_input(App& app, const std::string& source, LiveChannelPtr channel) {
  const uint64_t screen = screen_of(source);
  if (screen >= list_channels(app).size()) {
    return fail(trf("Screen {} does not exist", "Không có màn {}", screen + 1));
  }
  const CastConfig config = app.shared->settings.lock()->cast;
  VideoEncodeSettings video;
  video.source = fmt::format("pgm:{}", screen);
  video.width = std::clamp(config.out_width, 320u, 1920u) & ~1u;
  video.height = std::clamp(config.out_height, 180u, 1080u) & ~1u;
  video.fps = 0;
  video.video_kbps = 8000;
  video.audio_kbps = 128;
  video.keyframe_secs = 1;
  PipelineOrder order;
  order.name = "mix:" + channel->key;
  order.label = fmt::format("Mix {}", screen + 1);
  order.source = TRY(prepare_capture_source(app, video.source, video.width, video.height));
  order.picture = video;
  order.fps = config.fps;
  const std::string pipeline = order.name;
  TRY(start_live_output(mix_engine(app), std::move(order), std::move(channel)));
  log_message(LogLevel::Info, "zuno::live_inputs",
              trf("Mix input from screen {} on", "Bật input Mix từ màn {}", screen + 1));
  return MixInput(mix_engine(app), pipeline);
}

}  // namespace zuno
