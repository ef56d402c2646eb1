#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "base/result.h"
#include "model/screen_id.h"
#include "network/live_channel.h"
#include "network/live_muxer.h"
#include "output/followed_screen.h"

namespace zuno {

struct App;

// Another screen's Program as an input ("mix:1" is the second screen), for as long as this lives. An engine of its own
// makes it: in the one for recordings it would hold their frame rate and sound for the whole show. Any thread.
class MixInput {
 public:
  MixInput(App& app, const std::string& source, LiveChannelPtr channel);
  MixInput(const MixInput&) = delete;
  ~MixInput();

  Result<> open();
  // Screens come and go while the show runs: says that this one is gone, and shows it again once it is back. `source` is
  // what the input says now.
  void look_for_screen(const std::string& source);
  // This one is about to be removed: what it showed last stays in the picture.
  void let_go_of(ScreenId screen);

 private:
  std::string gone() const;

  App& app_;
  const LiveChannelPtr channel_;
  const std::string pipeline_;
  const std::shared_ptr<Guarded<LiveMuxer>> muxer_ = std::make_shared<Guarded<LiveMuxer>>();
  std::mutex lock_;  // guards what follows
  FollowedScreen screen_;
  std::optional<ScreenId> shown_;  // the screen that it shows now
};

}  // namespace zuno
