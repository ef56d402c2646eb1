#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "base/thread.h"

namespace zuno {

// Made once, on a thread of its own, and there until the process ends. Any thread may ask; none waits unless it wants to.
template <class T>
class LoadedOnce {
 public:
  // Only the first call makes it. `done` is called on that thread.
  void start(std::string thread, std::function<std::unique_ptr<const T>()> make, std::function<void()> done) {
    std::call_once(started_, [&] {
      start_detached(std::move(thread), [this, make = std::move(make), done = std::move(done)] {
        auto made = make();
        {
          std::lock_guard held(lock_);
          value_ = std::move(made);
        }
        there_.notify_all();
        if (done) done();
      });
    });
  }

  // Null as long as it isn't there.
  const T* get() {
    std::lock_guard held(lock_);
    return value_.get();
  }
  const T* wait_for(std::chrono::milliseconds limit) {
    std::unique_lock held(lock_);
    there_.wait_for(held, limit, [&] { return value_ != nullptr; });
    return value_.get();
  }

 private:
  std::once_flag started_;
  std::mutex lock_;
  std::condition_variable there_;
  std::unique_ptr<const T> value_;
};

}  // namespace zuno
