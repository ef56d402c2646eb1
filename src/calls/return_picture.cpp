/*
 * Starts and stops the pipeline that carries one screen's Program to a guest; show() can be called
 * repeatedly, and shown_, guarded by lock_, holds the screen it was started for.
 */
#include "calls/return_picture.h"

#include <algorithm>

#include "cast/cast_engine.h"
#include "live/live_output.h"
#include "output/channels.h"
#include "state/app.h"

namespace zuno {

std::string return_channel(const std::string& room) { return "callret-" + room; }

ReturnPicture::ReturnPicture(App& app, const std::string& room)
    : app_(app), pipeline_("callret:" + room), channel_(return_channel(room)) {}

ReturnPicture::~ReturnPicture() {
  stop();
  if (const LiveChannelPtr channel = find_live_channel(channel_)) remove_live_channel(channel);
}

Result<> ReturnPicture::show(uint64_t screen) {
  std::lock_guard held(lock_);
  const std::vector<ChannelPtr> screens = list_channels(app_);
  if (screens.empty()) return fail("not ready");
  // Of 2 screens, a wish for 5 gives min(5, 1) = 1, the last; an empty list would make size() - 1
  // wrap round.
  const ScreenId wanted = screens[std::min<uint64_t>(screen, screens.size() - 1)]->window_number;
  if (shown_ == wanted && app_.mix_cast->is_pipeline_alive(pipeline_)) return {};

  TRY(start_live_output(app_, pipeline_, "Call return", {wanted, 1280, 720, 2500}, get_live_channel(channel_)));
  // Set only after a successful start, so the next show() tries again after a failure.
  shown_ = wanted;
  return {};
}

void ReturnPicture::stop() {
  std::lock_guard held(lock_);
  if (!shown_) return;
  app_.mix_cast->stop_pipelines({pipeline_});
  shown_.reset();
}

}  // namespace zuno
