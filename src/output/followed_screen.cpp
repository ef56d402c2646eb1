#include "output/followed_screen.h"

#include <algorithm>

namespace zuno {

ChannelPtr FollowedScreen::find(App& app) {
  const std::vector<ChannelPtr> channels = list_channels(app);
  const auto same = std::ranges::find_if(channels, [&](const ChannelPtr& each) { return each->window_number == window_; });
  if (same != channels.end()) place_ = static_cast<uint64_t>(same - channels.begin());
  if (place_ >= channels.size()) return nullptr;
  window_ = channels[place_]->window_number;
  return channels[place_];
}

}  // namespace zuno
