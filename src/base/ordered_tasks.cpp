/*
 * Runs tasks of one name in order and different names side by side. A name is in queues_ only
 * while a runner serves it; run() starts that runner, and work() erases the entry when nothing
 * waits. If a task outlasts patience_ while others wait, watch() starts another runner, so the two
 * may then overlap.
 */
#include "base/ordered_tasks.h"

#include "base/thread.h"

namespace zuno {

void OrderedTasks::run(std::string_view name, std::function<void()> task) {
  std::lock_guard guard(lock_);
  auto found = queues_.find(name);
  const bool idle = found == queues_.end();
  if (idle) found = queues_.emplace(name, Queue()).first;
  found->second.waiting.push_back(std::move(task));
  if (idle) return start_runner(found->first, found->second);
  if (!watched_) watched_ = start_detached("zuno-order", [this] { watch(); });
  if (watch_sleeps_) backlog_.notify_one();
}

void OrderedTasks::start_runner(const std::string& name, Queue& queue) {
  // Numbers aren't reused, so a runner that was given up stops even if its name has a new queue by
  // now.
  queue.runner = ++last_runner_;
  queue.task_began = Clock::now();
  pool_([this, name, runner = queue.runner] { work(name, runner); });
}

void OrderedTasks::work(const std::string& name, uint64_t runner) {
  std::unique_lock guard(lock_);
  for (;;) {
    auto queue = queues_.find(name);
    if (queue == queues_.end() || queue->second.runner != runner) return;  // its task took too long: others went on
    if (queue->second.waiting.empty()) {
      queues_.erase(queue);
      return;
    }
    auto task = std::move(queue->second.waiting.front());
    queue->second.waiting.pop_front();
    queue->second.task_began = Clock::now();
    guard.unlock();
    guarded("task", task);
    // Destroys what the task captured before the lock is taken again.
    task = nullptr;
    guard.lock();
  }
}

// Looks after the queues in which tasks wait for another one, and sleeps while there is none.
void OrderedTasks::watch() {
  std::unique_lock guard(lock_);
  for (;;) {
    bool any_wait = false;
    for (auto& [name, queue] : queues_) {
      if (queue.waiting.empty()) continue;
      any_wait = true;
      if (Clock::now() - queue.task_began > patience_) start_runner(name, queue);
    }
    watch_sleeps_ = !any_wait;
    if (any_wait) {
      backlog_.wait_for(guard, patience_ / 10);
    } else {
      backlog_.wait(guard);
    }
    watch_sleeps_ = false;
  }
}

}  // namespace zuno
