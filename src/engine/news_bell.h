#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace zuno {

// Rings when something that a session waits for may have arrived. The engine thread listens for a moment where
// an answer is due at once, so that a healthy file is open when the request that asked for it is done.
class NewsBell {
 public:
  using Clock = std::chrono::steady_clock;

  void ring() {
    std::lock_guard held(lock_);
    ++rings_;
    rung_.notify_all();
  }
  uint64_t rings() {
    std::lock_guard held(lock_);
    return rings_;
  }
  // Waits for a ring after the first `heard` ones; false when none came before the deadline.
  bool wait_after(uint64_t heard, Clock::time_point deadline) {
    std::unique_lock held(lock_);
    return rung_.wait_until(held, deadline, [&] { return rings_ > heard; });
  }

 private:
  std::mutex lock_;
  std::condition_variable rung_;
  uint64_t rings_ = 0;
};

}  // namespace zuno
