#include "output/followed_screen.h"

#include <algorithm>

namespace zuno {

ChannelPtr FollowedScreen::find(App& app) {
  const std::vector<ChannelPtr> channels = list_channels(app);
  const auto same = std::ranges::find_if(channels, [&](const ChannelPtr& each) { return each->window_number == window_; });
  if (same != channels.end()) {
    place_ = static_cast<uint64_t>(same - channels.begin());
  } else if (window_) {
    window_.reset();
    is_removed_ = true;
    place_ = channels.size();
  }
  if (is_removed_) place_ = std::min<uint64_t>(place_, channels.size());  // others may go after it
  if (place_ >= channels.size()) return nullptr;
  window_ = channels[place_]->window_number;
  is_removed_ = false;
  return channels[place_];
}

}  // namespace zuno
