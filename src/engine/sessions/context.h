#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/result.h"
#include "base/worker_pool.h"
#include "engine/services.h"

namespace zuno {

struct SharedState;

// What the sessions of one channel share.
struct SessionContext {
  std::shared_ptr<SharedState> shared;
  std::shared_ptr<const EngineServices> services;
  std::shared_ptr<OutputScreen> screen;
  std::string report_key;      // under which the page on Program reports its video: "program-3"
  std::function<void()> wake;  // any thread: something that a session waits for has arrived
};
using ContextPtr = std::shared_ptr<const SessionContext>;

// Something that takes a disk, another program or a network to answer: done on a worker, found by the session's
// next poll. Starting anew, or letting go of it, forgets an answer that is still on its way.
template <class T>
class Opening {
 public:
  using Work = std::function<Result<T>()>;

  void start(const SessionContext& context, Work work) {
    state_ = std::make_shared<State>();
    run_blocking([state = std::weak_ptr(state_), work = std::move(work), wake = context.wake] {
      if (state.expired()) return;
      Result<T> answer = answer_of(work);
      auto waiting = state.lock();
      if (!waiting) return;
      {
        std::lock_guard held(waiting->lock);
        waiting->answer = std::move(answer);
      }
      wake();
    });
  }
  bool running() const { return state_ != nullptr; }
  // The answer, once.
  std::optional<Result<T>> take() {
    if (!state_) return {};
    std::optional<Result<T>> answer;
    {
      std::lock_guard held(state_->lock);
      answer = std::move(state_->answer);
    }
    if (answer) state_.reset();
    return answer;
  }

 private:
  struct State {
    std::mutex lock;
    std::optional<Result<T>> answer;
  };
  // Whatever goes wrong, an answer comes: nobody waits for ever.
  static Result<T> answer_of(const Work& work) {
    try {
      return work();
    } catch (const std::exception& error) {
      return fail(error.what());
    }
  }

  std::shared_ptr<State> state_;
};

}  // namespace zuno
