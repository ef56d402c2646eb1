/*
 * Queues requests to arrange a channel's windows and works them off on a single detached thread.
 * ask() keeps one entry per window number with the moment it is due; run() takes the earliest,
 * calls the given function without the lock and asks again if that names a moment. `changed_`
 * serves both sides: it wakes the thread for new requests, and wait_until_done() after finished
 * ones.
 */
#include "output/arrange.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>

#include "base/thread.h"

namespace zuno {

namespace {
using Clock = std::chrono::steady_clock;

// Arranges channels one after the other on a thread of its own.
class PlacingThread {
 public:
  void start(Arrange arrange) {
    std::lock_guard held(lock_);
    if (std::exchange(arrange_, std::move(arrange))) return;
    start_detached("zuno-windows", [this] { run(); });
  }

  void ask(OutputChannel& channel, Clock::time_point moment) {
    std::lock_guard held(lock_);
    auto [asked, is_new] = asked_.try_emplace(channel.window_number, Asked{channel.weak_from_this(), moment});
    // The earlier moment wins: a request for now overtakes one that was due in 2 s, and a later
    // one delays nothing.
    if (!is_new) asked->second.moment = std::min(asked->second.moment, moment);
    changed_.notify_all();
  }

  // Only what is due at the moment of the call counts. `busy_` covers the request that run() has
  // already taken out of the map but not finished.
  bool wait_until_done(std::chrono::milliseconds limit) {
    std::unique_lock held(lock_);
    const auto now = Clock::now();
    auto is_due = [&](const auto& each) { return each.second.moment <= now; };
    return changed_.wait_for(held, limit, [&] { return !busy_ && std::ranges::none_of(asked_, is_due); });
  }

 private:
  struct Asked {
    std::weak_ptr<OutputChannel> channel;  // a removed channel is not kept alive
    Clock::time_point moment;
  };

  void run() {
    std::unique_lock held(lock_);
    while (true) {
      auto next = std::ranges::min_element(asked_, {}, [](const auto& each) { return each.second.moment; });
      if (next == asked_.end()) {
        changed_.wait(held);
      } else if (next->second.moment > Clock::now()) {
        changed_.wait_until(held, next->second.moment);
      } else {
        auto channel = next->second.channel.lock();
        // Taken out before the work starts, so a request that comes in meanwhile makes a new entry
        // and the channel is arranged once more.
        asked_.erase(next);
        busy_ = true;
        held.unlock();
        if (channel) {
          auto again = Clock::time_point::max();
          guarded("arranging output windows", [&] { again = arrange_(*channel); });
          if (again != Clock::time_point::max()) ask(*channel, again);
        }
        // This may be the last reference, so the channel is let go while the lock is free.
        channel.reset();
        held.lock();
        busy_ = false;
        changed_.notify_all();
      }
    }
  }

  std::mutex lock_;
  std::condition_variable changed_;
  std::map<ScreenId, Asked> asked_;
  Arrange arrange_;  // given once
  bool busy_ = false;
};

PlacingThread& placing_thread() {
  static PlacingThread& thread = *new PlacingThread;  // lives as long as the process
  return thread;
}
}  // namespace

void arrange_output_windows(OutputChannel& channel) { placing_thread().ask(channel, Clock::now()); }
bool wait_until_arranged(std::chrono::milliseconds limit) { return placing_thread().wait_until_done(limit); }

void arrange_all_outputs(App& app) {
  for (const ChannelPtr& channel : list_channels(app)) arrange_output_windows(*channel);
}

void arrange_every_output(App& app) {
  for (const ChannelPtr& channel : list_all_channels(app)) arrange_output_windows(*channel);
}

void start_arranging(Arrange arrange) { placing_thread().start(std::move(arrange)); }

}  // namespace zuno
