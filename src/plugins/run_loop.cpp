/*
 * Each pass of the loop calls `tend`, sleeps in poll until a descriptor is ready or a timer is
 * due, then calls the ready handlers, the queued tasks and the due timers, in that order. Other
 * threads get in through post, which queues under the lock and wakes the poll. Handlers may
 * register or unregister from inside a call, so the lists are searched anew after each one.
 */
#include "plugins/run_loop.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>

namespace zuno::vst {

using namespace std::chrono_literals;

RunLoop::RunLoop() : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void RunLoop::post(std::function<void()> task) {
  {
    std::lock_guard held(lock_);
    tasks_.push_back(std::move(task));
  }
  // The eventfd keeps its count, so a post that comes just before poll still ends it at once.
  eventfd_write(wake_.get(), 1);
}

void RunLoop::run(const std::function<void()>& tend) {
  for (;;) {
    tend();
    wait();
    run_tasks();
    run_timers();
  }
}

void RunLoop::wait() {
  std::vector<Watched> watched;
  auto until = Clock::now() + 100ms;
  {
    std::lock_guard held(lock_);
    watched = descriptors_;
    for (const Timer& timer : timers_) until = std::min(until, timer.next);
  }
  // poll skips a negative descriptor, so watched_ may still be -1.
  std::vector<pollfd> polled{{wake_.get(), POLLIN, 0}, {watched_, POLLIN, 0}};
  for (const Watched& one : watched) polled.push_back({one.descriptor, POLLIN, 0});
  // Rounded up: 0.4 ms cut to 0 would make the loop spin until the timer is due.
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Clock::now());
  if (poll(polled.data(), polled.size(), std::max(0, static_cast<int>(left.count()))) <= 0) return;
  eventfd_t ignored;
  // Reset before run_tasks, so that a later post wakes the next poll. Non-blocking, as another
  // descriptor may have ended this one.
  eventfd_read(wake_.get(), &ignored);
  for (size_t i = 0; i < watched.size(); ++i) {
    if (!polled[i + 2].revents) continue;
    {
      std::lock_guard held(lock_);
      if (polled[i + 2].revents & POLLNVAL) std::erase(descriptors_, watched[i]);  // closed, and left behind
      // A handler before it may have taken this one out, too.
      if (std::ranges::find(descriptors_, watched[i]) == descriptors_.end()) continue;
    }
    watched[i].handler->onFDIsSet(watched[i].descriptor);
  }
}

void RunLoop::run_tasks() {
  for (;;) {
    std::function<void()> task;
    {
      std::lock_guard held(lock_);
      if (tasks_.empty()) return;
      task = std::move(tasks_.front());
      tasks_.pop_front();
    }
    task();
  }
}

void RunLoop::run_timers() {
  // Taken once: with pauses of at least 1 ms, no timer comes due twice in a call, and the loop
  // ends.
  const auto now = Clock::now();
  for (;;) {
    ITimerHandler* handler = nullptr;
    {
      std::lock_guard held(lock_);
      const auto due = std::ranges::find_if(timers_, [&](const Timer& timer) { return timer.next <= now; });
      if (due == timers_.end()) return;
      // Missed turns are dropped: due at 100 with a pause of 10 but seen at 135, it runs once and
      // next at 145.
      due->next = now + due->pause;
      handler = due->handler;
    }
    handler->onTimer();
  }
}

Answer RunLoop::queryInterface(Id wanted, void** object) {
  const bool is_it = same_id(wanted, FUnknown::id) || same_id(wanted, IRunLoop::id);
  *object = is_it ? static_cast<IRunLoop*>(this) : nullptr;
  return is_it ? ok : no_interface;
}

Answer RunLoop::registerEventHandler(IEventHandler* handler, int descriptor) {
  std::lock_guard held(lock_);
  descriptors_.push_back({handler, descriptor});
  return ok;
}

Answer RunLoop::unregisterEventHandler(IEventHandler* handler) {
  std::lock_guard held(lock_);
  return std::erase_if(descriptors_, [&](const Watched& one) { return one.handler == handler; }) ? ok : no;
}

Answer RunLoop::registerTimer(ITimerHandler* handler, uint64_t milliseconds) {
  // A pause of 0 would keep the timer due for ever in run_timers.
  const std::chrono::milliseconds pause(std::clamp<uint64_t>(milliseconds, 1, 3'600'000));
  std::lock_guard held(lock_);
  timers_.push_back({handler, pause, Clock::now() + pause});
  return ok;
}

Answer RunLoop::unregisterTimer(ITimerHandler* handler) {
  std::lock_guard held(lock_);
  return std::erase_if(timers_, [&](const Timer& timer) { return timer.handler == handler; }) ? ok : no;
}

}  // namespace zuno::vst
