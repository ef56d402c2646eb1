/*
 * Spreads a list of jobs over the caller and long-lived helper threads, each with its own job
 * queue and a queue on which it reports the end of a job.
 */
#include "cast/parallel_work.h"

#include "base/thread.h"

namespace zuno {

ParallelWork::~ParallelWork() {
  for (Helper& helper : helpers_) {
    helper.jobs.close();
    helper.thread.join();
  }
}

void ParallelWork::run(const std::vector<Job>& jobs) {
  while (helpers_.size() + 1 < jobs.size()) {
    auto [sender, receiver] = make_channel<Job>();
    auto [finished, done] = make_channel<bool>();
    auto thread = start_thread("zuno-encode", [receiver = receiver, finished = finished] {
      while (auto job = receiver.receive()) {
        guarded("encoder", *job);
        finished.send(true);
      }
    });
    if (!thread) break;
    helpers_.push_back({std::move(sender), std::move(done), std::move(*thread)});
  }
  size_t handed = std::min(helpers_.size(), jobs.empty() ? 0 : jobs.size() - 1);
  // Of 4 jobs the helpers get 1 to 3 and the caller does 0; with a single helper the caller also
  // does 2 and 3.
  for (size_t i = 0; i < handed; ++i) helpers_[i].jobs.send(jobs[i + 1]);
  if (!jobs.empty()) guarded("encoder", jobs.front());
  for (size_t i = handed + 1; i < jobs.size(); ++i) guarded("encoder", jobs[i]);  // the system gave us no thread
  // Jobs may refer to the caller's locals, so `run` must not return before the helpers have
  // reported.
  for (size_t i = 0; i < handed; ++i) helpers_[i].done.receive();
}

}  // namespace zuno
