#pragma once

#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "base/channel.h"

namespace zuno {

// Runs a few jobs side by side, the first on the calling thread, and returns when all are done. Its helper threads
// ("zuno-encode") stay for the next time. One thread uses it.
class ParallelWork {
 public:
  using Job = std::function<void()>;

  ParallelWork() = default;
  ~ParallelWork();
  ParallelWork(const ParallelWork&) = delete;
  ParallelWork& operator=(const ParallelWork&) = delete;

  void run(const std::vector<Job>& jobs);

 private:
  struct Helper {
    Sender<Job> jobs;
    Receiver<bool> done;
    std::thread thread;
  };
  std::vector<Helper> helpers_;
};

}  // namespace zuno
