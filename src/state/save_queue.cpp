/*
 * Runs file writes one at a time, normally on a thread of its own. A request enters a waiting
 * list, where a second one for the same file replaces the first; the worker sleeps until something
 * is due, takes it out and runs it with the list unlocked. Failed writes go back into the list
 * with a delay. Two locks share the work: `write_lock_` lets one writer run at a time, `lock_`
 * guards the list and the counters and is taken second.
 */
#include "state/save_queue.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <string>

#include "base/thread.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds pause_after_failure{5};

class SaveQueue {
 public:
  void add(std::string_view file, std::function<bool()> write, std::chrono::milliseconds pause) {
    {
      std::lock_guard guard(lock_);
      const auto last = written_.find(file);
      // A file not written before is due at once. With a pause of 1 s and a last write 0.3 s ago,
      // the save is due in 0.7 s.
      const auto due = last == written_.end() ? Clock::time_point() : last->second + pause;
      auto same = std::ranges::find(waiting_, file, &Save::file);
      if (same != waiting_.end()) {
        // The entry keeps its place and number, so whoever already waits for it now waits for the
        // newer write.
        same->write = std::move(write);
        same->due = due;
        same->failed = false;
      } else {
        waiting_.push_back({std::string(file), std::move(write), ++asked_, due});
      }
      if (!running_) running_ = start_detached("zuno-saver", [this] { work(); });
      if (running_) {
        changed_.notify_all();
        return;
      }
    }
    // Called after `lock_` is released, because it takes that lock itself.
    write_what_is_due();  // no thread to be had: better late than lost
  }

  bool wait(std::chrono::milliseconds limit) {
    std::unique_lock guard(lock_);
    // Requests that get a higher number from here on are not waited for, or steady saving could
    // hold the caller until the limit.
    const uint64_t last = asked_;
    for (Save& save : waiting_) {  // another chance, now
      save.due = {};
      save.failed = false;
    }
    changed_.notify_all();
    const auto is_asked = [&](const Save& save) { return save.number <= last; };
    const bool tried = changed_.wait_for(guard, limit, [&] {
      // A failed save counts as tried, which ends the wait without sitting through its retries. If
      // one of two files fails, `tried` is true, but the failed one is still in the list and the
      // answer is false.
      return (writing_ == 0 || writing_ > last) &&
             std::ranges::none_of(waiting_, [&](const Save& save) { return is_asked(save) && !save.failed; });
    });
    return tried && std::ranges::none_of(waiting_, is_asked);
  }

  void finish() {
    write_what_is_due();
    // Waits for a write that the worker may still have in hand, then keeps it from starting
    // another.
    std::lock_guard one_at_a_time(write_lock_);
    std::deque<Save> failed;
    {
      std::lock_guard guard(lock_);
      failed.swap(waiting_);
    }
    // Also holds saves whose pause is not over yet. Each gets one try, and the result is not
    // looked at.
    for (Save& save : failed) guarded(save.file, [&] { save.write(); });
  }

 private:
  struct Save {
    std::string file;
    std::function<bool()> write;
    uint64_t number;
    Clock::time_point due;
    bool failed = false;  // the last try
    bool is_due() const { return Clock::now() >= due; }
  };

  void work() {
    for (;;) {
      {
        std::unique_lock guard(lock_);
        if (waiting_.empty()) {
          changed_.wait(guard);
        } else if (std::ranges::none_of(waiting_, &Save::is_due)) {
          // Sleeps until the earliest due time; a new request or wait() wakes it sooner. Waking
          // too early does no harm, as only due saves are run.
          changed_.wait_until(guard, std::ranges::min_element(waiting_, {}, &Save::due)->due);
        }
      }
      write_what_is_due();
    }
  }

  void write_what_is_due() {
    std::lock_guard one_at_a_time(write_lock_);
    std::unique_lock guard(lock_);
    for (;;) {
      auto next = std::ranges::find_if(waiting_, &Save::is_due);
      if (next == waiting_.end()) return;
      Save save = std::move(*next);
      waiting_.erase(next);
      writing_ = save.number;
      // Stamped before the write and whether or not it succeeds, so the pause counts from its
      // beginning.
      written_.insert_or_assign(save.file, Clock::now());
      guard.unlock();
      bool written = false;
      guarded(save.file, [&] { written = save.write(); });
      // Lets go of what the function holds while the list is unlocked.
      if (written) save.write = nullptr;
      guard.lock();
      // Unless it has been asked for again meanwhile.
      if (!written && std::ranges::find(waiting_, save.file, &Save::file) == waiting_.end()) {
        // The number stays the same, so a wait begun earlier still sees this save as its own.
        save.due = Clock::now() + pause_after_failure;
        save.failed = true;
        waiting_.push_back(std::move(save));
      }
      writing_ = 0;
      changed_.notify_all();
    }
  }

  std::mutex write_lock_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<Save> waiting_;
  std::map<std::string, Clock::time_point, std::less<>> written_;  // when each file was last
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

void save_in_background(std::string_view file, std::function<bool()> write, std::chrono::milliseconds pause) {
  queue().add(file, std::move(write), pause);
}
bool wait_until_saved(std::chrono::milliseconds limit) { return queue().wait(limit); }
void finish_saving() { queue().finish(); }

}  // namespace zuno
