#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "base/file_descriptor.h"
#include "plugins/interfaces.h"

namespace zuno::vst {

// The main thread's work: tasks that other threads hand it, and what plug-ins register: descriptors to watch and timers.
// One for the life of the program, as some plug-ins leave theirs registered after their window has closed.
class RunLoop final : public IRunLoop {
 public:
  RunLoop();
  // Any thread.
  void post(std::function<void()> task);
  // Never returns. `tend` runs at every pass, at least ten times a second.
  [[noreturn]] void run(const std::function<void()>& tend);
  // Wakes the loop when there is something to read; `tend` reads it.
  void watch(int descriptor) { watched_ = descriptor; }

  Answer queryInterface(Id wanted, void** object) override;
  uint32_t addRef() override { return 1; }
  uint32_t release() override { return 1; }
  Answer registerEventHandler(IEventHandler* handler, int descriptor) override;
  Answer unregisterEventHandler(IEventHandler* handler) override;
  Answer registerTimer(ITimerHandler* handler, uint64_t milliseconds) override;
  Answer unregisterTimer(ITimerHandler* handler) override;

 private:
  using Clock = std::chrono::steady_clock;
  struct Watched {
    IEventHandler* handler;
    int descriptor;
    bool operator==(const Watched&) const = default;
  };
  struct Timer {
    ITimerHandler* handler;
    std::chrono::milliseconds pause;
    Clock::time_point next;
  };
  void wait();
  void run_tasks();
  void run_timers();

  FileDescriptor wake_;
  int watched_ = -1;
  std::mutex lock_;  // never held while a plug-in is called
  std::deque<std::function<void()>> tasks_;
  std::vector<Watched> descriptors_;
  std::vector<Timer> timers_;
};

}  // namespace zuno::vst
