/*
 * Shows another screen as a live input through a pipeline of the mix_cast engine. open starts the
 * pipeline, look_for_screen compares the screen that is there now with `shown_` and stops or
 * starts accordingly, and the destructor stops what still runs. Each opening uses the same
 * pipeline name, channel and muxer.
 */
#include "live/mix_input.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"
#include "cast/cast_engine.h"
#include "live/live_output.h"
#include "state/app.h"

namespace zuno {

namespace {

// "mix:1" gives 1, and a number that cannot be read gives 0. The source needs at least four
// characters, or substr throws.
uint64_t screen_of(std::string_view source) {
  return read_unsigned(source.substr(4), UINT64_MAX).value_or(0);
}

// One that is let go late must not stop the next one for the same screen.
std::string new_pipeline_name() {
  static std::atomic<uint64_t> count{0};
  return fmt::format("mix:{}", ++count);
}

}  // namespace

MixInput::MixInput(App& app, const std::string& source, LiveChannelPtr channel)
    : app_(app), channel_(std::move(channel)), pipeline_(new_pipeline_name()), screen_(screen_of(source)) {}

MixInput::~MixInput() {
  if (shown_) app_.mix_cast->stop_pipelines({pipeline_});
}

std::string MixInput::gone() const { return trf("Screen {} does not exist", "Không có màn {}", screen_.number()); }

Result<> MixInput::open() {
  std::lock_guard held(lock_);
  const ChannelPtr screen = screen_.find(app_);
  if (!screen) return fail(gone());
  const CastConfig config = app_.shared->settings.lock()->cast;
  // The limits keep the size from 320x180 to 1920x1080, and clearing the lowest bit makes it even:
  // 1367 becomes 1366.
  const ScreenPicture picture{screen->window_number, std::clamp(config.out_width, 320u, 1920u) & ~1u, std::clamp(config.out_height, 180u, 1080u) & ~1u, 8000};
  TRY(start_live_output(app_, pipeline_, fmt::format("Mix {}", screen_.number()), picture, channel_, muxer_));
  // Set only after a successful start, so that look_for_screen tries again after a failure.
  shown_ = screen->window_number;
  log_message(LogLevel::Info, "zuno::live_inputs",
              trf("Mix input from screen {} on", "Bật input Mix từ màn {}", screen_.number()));
  return {};
}

// It counts as shown until it has left the list, so that nobody opens it again.
void MixInput::let_go_of(ScreenId screen) {
  std::lock_guard held(lock_);
  if (shown_ == screen) app_.mix_cast->stop_pipelines({pipeline_});
}

void MixInput::look_for_screen(const std::string& source) {
  {
    std::lock_guard held(lock_);
    screen_.set_place(screen_of(source));
    const ChannelPtr screen = screen_.find(app_);
    // Nothing to do if the right screen is shown already, or if there is none and none is shown.
    if (screen ? shown_ == screen->window_number : !shown_) return;
    if (std::exchange(shown_, {})) app_.mix_cast->stop_pipelines({pipeline_});
    if (!screen) return channel_->set_live_status(gone());
  }
  if (const auto opened = open(); !opened) channel_->set_live_status(opened.error().full());
}

}  // namespace zuno
