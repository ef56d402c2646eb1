/*
 * Starts named threads and keeps exceptions from leaving them. A new thread first sets up its
 * stack for fault handlers, then its names, and only then runs the body inside `guarded`, so a
 * report can already name the thread. What `guarded` catches goes to one process-wide report
 * function, or to the log while none is set. Names are kept per thread, both as a string and as a
 * bare pointer for signal handlers.
 */
#include "base/thread.h"

#include <pthread.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <exception>
#include <system_error>

#include "base/log.h"
#include "base/thread_reports.h"

namespace zuno {

namespace {

thread_local std::string thread_name;
// Points into this thread's `thread_name`, so reading it allocates nothing. It stays null on
// threads that start_thread did not make, the main one included.
thread_local const char* given_name = nullptr;

void (*panic_report)(std::string description) = nullptr;

void report_panic(std::string_view what, std::string_view problem) {
  // start_thread passes the thread's own name as `what`; it is left out then, since the log line
  // below names the thread anyway. A pool task gives "task: " and the problem instead.
  const bool is_thread = what == current_thread_name();
  const std::string description = is_thread ? std::string(problem) : fmt::format("{}: {}", what, problem);
  if (panic_report) return panic_report(description);
  log_error("zuno::crash", "PANIC in thread '{}': {}", current_thread_name(), description);
}

// On the stack itself, at its far end from where it runs over. Sanitizers bring their own.
class FaultStack {
#ifndef __SANITIZE_ADDRESS__
 public:
  FaultStack() { use({.ss_sp = room_, .ss_flags = 0, .ss_size = sizeof room_}); }
  // The alternate stack is switched off before its memory goes away with the thread's stack.
  ~FaultStack() { use({.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0}); }

 private:
  static void use(const stack_t& stack) { sigaltstack(&stack, nullptr); }
  alignas(16) char room_[fault_stack_size];
#endif
};

}  // namespace

const std::string& current_thread_name() {
  // On Linux the first thread's id equals the process id.
  if (thread_name.empty()) thread_name = gettid() == getpid() ? "main" : "<unnamed>";
  return thread_name;
}

const char* name_given_to_thread() { return given_name; }

void prefer_this_thread() { setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), -10); }

void guarded(std::string_view what, const std::function<void()>& body) {
  try {
    body();
  } catch (const std::exception& problem) {
    report_panic(what, problem.what());
  } catch (...) {
    report_panic(what, "unknown exception");
  }
}

void set_panic_report(void (*report)(std::string description)) { panic_report = report; }

Result<std::thread> start_thread(std::string name, std::function<void()> body) {
  try {
    return std::thread([name = std::move(name), body = std::move(body)] {
      [[maybe_unused]] FaultStack fault_stack;
      thread_name = name;
      given_name = thread_name.c_str();
      // The system takes 15 bytes and a terminating zero, and refuses a longer name outright
      // instead of cutting it.
      pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
      guarded(name, body);
    });
  } catch (const std::system_error& refusal) {
    return fail(refusal.code().message());
  }
}

bool start_detached(std::string name, std::function<void()> body) {
  // The name is copied, not moved, because the log line below still needs it.
  auto started = start_thread(name, std::move(body));
  if (!started) {
    log_error("zuno::thread", "cannot start thread {}: {}", name, started.error().full());
    return false;
  }
  started->detach();
  return true;
}

Result<> run_nicely(std::string name, int niceness, const std::function<void()>& body) {
  // Capturing by reference is sound because this function joins the thread before it returns. If
  // the start is refused, TRY leaves here and `body` has not run.
  std::thread thread = TRY(start_thread(std::move(name), [&] {
    setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), niceness);
    body();
  }));
  thread.join();
  return {};
}

}  // namespace zuno
