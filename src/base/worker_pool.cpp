/*
 * Runs tasks on two pools of detached threads, and lets callers wait a limited time for work that
 * may hang. A task goes into the pool's queue, and a waiting worker is woken or a new thread
 * started for it. Waiting is built on top with a promise that is kept once the task has ended,
 * even by an exception. Work that outlasts its caller goes on, so it must own all that it uses.
 */
#include "base/worker_pool.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>

#include "base/guarded.h"
#include "base/log.h"
#include "base/thread.h"

namespace zuno {

namespace {

// Threads are made when a task finds none idle, up to the limit, and end after a while without work.
class Pool {
 public:
  Pool(std::string name, size_t limit) : name_(std::move(name)), limit_(limit) {}

  void run(std::function<void()> task) {
    bool grow;
    {
      std::lock_guard guard(lock_);
      tasks_.push_back(std::move(task));
      // Counts queued tasks against waiting workers. With one idle worker, a first task wakes it;
      // a second one queued before it has woken makes 2 > 1 and starts another thread. At the
      // limit the task waits until a worker is free.
      grow = tasks_.size() > idle_ && threads_ < limit_;
      // Counted under the lock, before the thread exists, so that callers at the same moment
      // cannot exceed the limit together.
      if (grow) ++threads_;
    }
    if (!grow) {
      changed_.notify_one();
    } else if (!start_detached(name_, [this] { work(); })) {
      std::lock_guard guard(lock_);
      // Only the count is taken back; the task stays queued for the next worker that looks.
      --threads_;
    }
  }

 private:
  void work() {
    std::unique_lock guard(lock_);
    for (;;) {
      if (tasks_.empty()) {
        ++idle_;
        // The condition is tested once more after the time is up, so a task that arrives at the
        // last moment is still taken.
        bool woken = changed_.wait_for(guard, std::chrono::seconds(30), [&] { return !tasks_.empty(); });
        --idle_;
        if (!woken) break;
      }
      auto task = std::move(tasks_.front());
      tasks_.pop_front();
      guard.unlock();
      guarded("task", task);
      // Destroys what the task owns while the lock is free: a destructor may be slow, or queue
      // another task, which would block for ever on a lock held here.
      task = nullptr;
      guard.lock();
    }
    // The lock is held since the queue was found empty, so `run` never counts on a worker that is
    // about to leave.
    --threads_;
  }

  const std::string name_;
  const size_t limit_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> tasks_;
  size_t threads_ = 0;
  size_t idle_ = 0;
};

}  // namespace

// The pools live until the process ends: detached threads may still use them while it does.
void run_task(std::function<void()> task) {
  static Pool& pool = *new Pool("zuno-worker", 64);
  pool.run(std::move(task));
}

void run_blocking(std::function<void()> task) {
  static Pool& pool = *new Pool("zuno-blocking", 512);
  pool.run(std::move(task));
}

std::future<void> start_blocking(std::function<void()> task) {
  // Shared because a std::function must be copyable and a promise is not.
  const auto ended = std::make_shared<std::promise<void>>();
  auto end = ended->get_future();
  run_blocking([task = std::move(task), ended] {
    guarded("task", task);
    // Reached also when the task threw, since `guarded` has caught that. The waiting side learns
    // only that the task ended.
    ended->set_value();
  });
  return end;
}

bool read_in_time(const std::filesystem::path& file, std::chrono::milliseconds patience, std::function<void()> task) {
  using Clock = std::chrono::steady_clock;
  using Beginnings = std::multimap<std::filesystem::path, Clock::time_point>;  // by folder, the oldest first
  static auto& running = *new Guarded<Beginnings>;
  Beginnings::iterator beginning;
  {
    const auto all = running.lock();
    const auto now = Clock::now();
    const auto [oldest, end] = all->equal_range(file.parent_path());
    // Equal keys keep the order of insertion, so the first of the range began earliest. With a
    // patience of 500 ms, a read begun 600 ms ago in this folder refuses the new one at once; one
    // begun 200 ms ago does not.
    if (oldest != end && now - oldest->second >= patience) return false;
    beginning = all->emplace(file.parent_path(), now);
  }
  const auto end = start_blocking([beginning, task = std::move(task)] {
    guarded("reading", task);
    // Iterators of a multimap survive other insertions and removals, so this takes out exactly its
    // own entry. It runs before the future becomes ready, and a read that hangs keeps its entry
    // and the folder closed.
    running.lock()->erase(beginning);
  });
  return end.wait_for(patience) == std::future_status::ready;
}

bool does_drive_answer(const std::filesystem::path& file) {
  // The path is copied, as the task may outlive this call. A missing file is an answer too; for an
  // existing one a byte is read, so that its contents are asked for and not just its entry.
  const auto read = start_blocking([file] {
    std::error_code ignored;
    if (std::filesystem::exists(file, ignored)) std::ifstream(file).get();
  });
  return read.wait_for(std::chrono::seconds(2)) == std::future_status::ready;
}

}  // namespace zuno
