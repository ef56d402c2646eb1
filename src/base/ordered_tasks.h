#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace zuno {

// Queues of tasks, one for each name, that come and go with their tasks. Those of a queue run one after the other in
// the order given, next to those of all other queues. A task that outlasts the patience (it waits for a network drive
// that has gone away) holds up the rest of its queue no longer: they go on beside it.
//
// Any thread may add tasks, and never waits. Lives until the process ends.
class OrderedTasks {
 public:
  using Pool = void (*)(std::function<void()> task);  // base/worker_pool.h
  explicit OrderedTasks(Pool pool, std::chrono::milliseconds patience = std::chrono::seconds(1))
      : pool_(pool), patience_(patience) {}
  OrderedTasks(const OrderedTasks&) = delete;

  void run(std::string_view queue, std::function<void()> task);

 private:
  using Clock = std::chrono::steady_clock;
  struct Queue {
    std::deque<std::function<void()>> waiting;
    uint64_t runner = 0;           // who works it off
    Clock::time_point task_began;  // the one that runs now
  };

  void start_runner(const std::string& name, Queue& queue);
  void work(const std::string& name, uint64_t runner);
  void watch();

  const Pool pool_;
  const std::chrono::milliseconds patience_;
  std::mutex lock_;
  std::condition_variable backlog_;
  std::map<std::string, Queue, std::less<>> queues_;  // those with a task that waits or runs
  uint64_t last_runner_ = 0;
  bool watched_ = false, watch_sleeps_ = false;
};

}  // namespace zuno
