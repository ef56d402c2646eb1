#include "state/save_queue.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>

#include "base/thread.h"

namespace zuno {

namespace {

class SaveQueue {
 public:
  void add(std::string_view file, std::function<void()> write) {
    {
      std::lock_guard guard(lock_);
      auto same = std::ranges::find(waiting_, file, &Save::file);
      if (same != waiting_.end()) {
        same->write = std::move(write);
      } else {
        waiting_.push_back({std::string(file), std::move(write), ++asked_});
      }
      if (!running_) running_ = start_detached("zuno-saver", [this] { work(); });
      if (running_) {
        changed_.notify_all();
        return;
      }
    }
    work_off();  // no thread to be had: better late than lost
  }

  bool wait(std::chrono::milliseconds limit) {
    std::unique_lock guard(lock_);
    const uint64_t last = asked_;
    return changed_.wait_for(guard, limit, [&] {
      return (waiting_.empty() || waiting_.front().number > last) && (writing_ == 0 || writing_ > last);
    });
  }

 private:
  struct Save {
    std::string file;
    std::function<void()> write;
    uint64_t number;
  };

  void work() {
    for (;;) {
      {
        std::unique_lock guard(lock_);
        changed_.wait(guard, [&] { return !waiting_.empty(); });
      }
      work_off();
    }
  }

  void work_off() {
    std::lock_guard one_at_a_time(write_lock_);
    std::unique_lock guard(lock_);
    while (!waiting_.empty()) {
      Save save = std::move(waiting_.front());
      waiting_.pop_front();
      writing_ = save.number;
      guard.unlock();
      guarded(save.file, save.write);
      save.write = nullptr;
      guard.lock();
      writing_ = 0;
      changed_.notify_all();
    }
  }

  std::mutex write_lock_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<Save> waiting_;
  uint64_t asked_ = 0;
  uint64_t writing_ = 0;  // the number of the save at work
  bool running_ = false;
};

// Lives until the process ends: its thread does too.
SaveQueue& queue() {
  static SaveQueue& instance = *new SaveQueue;
  return instance;
}

}  // namespace

void save_in_background(std::string_view file, std::function<void()> write) { queue().add(file, std::move(write)); }
bool wait_until_saved(std::chrono::milliseconds limit) { return queue().wait(limit); }

}  // namespace zuno
