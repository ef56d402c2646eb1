#pragma once

#include <functional>
#include <future>
#include <memory>
#include <string_view>

#include "base/result.h"

namespace zuno {

// The queue of one slider or device: it never falls behind, however fast its commands come. One task runs at a time, in
// order, and of those that only bring a newer value of the same thing (a fader, a camera's stick) the newest one waits;
// what it replaces is answered as done and never runs. The last task always runs, also after the queue has gone.
//
// Any thread may add tasks, and never waits.
class NewestTasks {
 public:
  using Pool = void (*)(std::function<void()> task);  // base/worker_pool.h
  using Task = std::function<Result<>()>;
  using Outcome = std::shared_future<Result<>>;

  explicit NewestTasks(Pool pool);

  // Sets the value of that name.
  Outcome set(std::string_view value, Task task);
  // A task that no later one replaces.
  Outcome run(Task task);
  // The same, and no value that still waits is set any more.
  Outcome run_instead_of_values(Task task);

 private:
  struct Queue;
  Outcome add(std::string_view value, Task task, bool drops_all_values);

  const Pool pool_;
  const std::shared_ptr<Queue> queue_;
};

}  // namespace zuno
