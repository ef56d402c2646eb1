/*
 * Runs tasks one after another on a pool, at most one work() per queue at a time. add() drops the
 * waiting values that the new task replaces, appends it and starts work() if none is active;
 * work() then empties the queue.
 */
#include "base/newest_tasks.h"

#include <deque>
#include <mutex>
#include <string>

#include "base/thread.h"

namespace zuno {
namespace {

struct Waiting {
  std::string value;  // empty: no later task replaces it
  NewestTasks::Task task;
  std::promise<Result<>> outcome;
};

}  // namespace

struct NewestTasks::Queue {
  std::mutex lock;
  std::deque<Waiting> waiting;
  bool works = false;

  void work() {
    std::unique_lock held(lock);
    while (!waiting.empty()) {
      Waiting next = std::move(waiting.front());
      waiting.pop_front();
      // The task runs without the lock, so others can add meanwhile. It has left the list and
      // can't be replaced any more.
      held.unlock();
      Result<> outcome = fail("The task has ended abnormally");
      guarded("task", [&] { outcome = next.task(); });
      next.outcome.set_value(std::move(outcome));
      held.lock();
    }
    // Cleared under the same lock that found the list empty, so no task added now is left without
    // a worker.
    works = false;
  }
};

NewestTasks::NewestTasks(Pool pool) : pool_(pool), queue_(std::make_shared<Queue>()) {}

NewestTasks::Outcome NewestTasks::set(std::string_view value, Task task) { return add(value, std::move(task), false); }
NewestTasks::Outcome NewestTasks::run(Task task) { return add({}, std::move(task), false); }
NewestTasks::Outcome NewestTasks::run_instead_of_values(Task task) { return add({}, std::move(task), true); }

NewestTasks::Outcome NewestTasks::add(std::string_view value, Task task, bool drops_all_values) {
  Waiting added{std::string(value), std::move(task), {}};
  Outcome outcome = added.outcome.get_future().share();
  std::lock_guard held(queue_->lock);
  std::erase_if(queue_->waiting, [&](Waiting& each) {
    const bool replaced = !each.value.empty() && (drops_all_values || each.value == value);
    if (replaced) each.outcome.set_value({});
    return replaced;
  });
  queue_->waiting.push_back(std::move(added));
  // The copied pointer keeps the queue alive after its NewestTasks is gone.
  if (!std::exchange(queue_->works, true)) pool_([queue = queue_] { queue->work(); });
  return outcome;
}

}  // namespace zuno
