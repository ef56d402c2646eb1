#include <dlfcn.h>
#include <execinfo.h>
#include <fmt/ranges.h>

#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <set>

#include "base/guarded.h"
#include "base/log.h"
#include "base/thread.h"
#include "base/thread_reports.h"
#include "platform/crash_report.h"
#include "platform/thread_stacks.h"

namespace zuno {

#ifdef __SANITIZE_ADDRESS__
void report_panics() {}
#else

namespace {

constexpr int most_frames = 48;

// Where this thread threw last. By the time an exception is caught at the thread's top, its stack is gone.
thread_local void* thrown_at[most_frames];
thread_local int thrown_depth = 0;

struct Panic {
  std::string thread, description;
  std::vector<uintptr_t> stack;
};

Panic panic_here(std::string description) {
  const char* name = name_given_to_thread();
  Panic panic{name ? name : current_thread_name() == "main" ? "main" : "?", std::move(description), {}};
  for (int i = 1; i < thrown_depth; ++i) panic.stack.push_back(reinterpret_cast<uintptr_t>(thrown_at[i]) - 1);
  return panic;
}

void write_panic(const Panic& panic) {
  std::vector<std::string> lines;
  for (const CodePlace& place : symbolise(panic.stack)) lines.push_back(describe(place));
  log_error("zuno::crash", "PANIC in thread '{}': {}\n  {}", panic.thread, panic.description, fmt::join(lines, "\n  "));
}

// Naming a stack takes too long for a thread that the show waits for, and what goes wrong thirty times a second needs it
// only once.
void report_caught(std::string description) {
  static Guarded<std::set<std::vector<uintptr_t>>> seen;
  Panic panic = panic_here(std::move(description));
  if (!seen.lock()->insert(panic.stack).second) {
    log_error("zuno::crash", "PANIC in thread '{}': {} (stack as before)", panic.thread, panic.description);
    return;
  }
  start_detached("zuno-panic", [panic = std::move(panic)] { write_panic(panic); });
}

// Nobody catches it: the program ends. The line is written by another thread, since this one may hold the log's lock.
[[noreturn]] void report_uncaught() {
  std::string description = "terminated";
  if (std::exception_ptr thrown = std::current_exception()) {
    try {
      std::rethrow_exception(thrown);
    } catch (const std::exception& problem) {
      description = problem.what();
    } catch (...) {
      description = "unknown exception";
    }
  }
  static std::mutex lock;
  static std::condition_variable written;
  static bool done = false;
  start_detached("zuno-panic", [panic = panic_here(description)] {
    write_panic(panic);
    std::lock_guard held(lock);
    done = true;
    written.notify_all();
  });
  std::unique_lock held(lock);
  written.wait_for(held, std::chrono::seconds(2), [] { return done; });
  std::abort();  // which leaves the crash report
}

}  // namespace

void report_panics() {
  void* ready[1];
  backtrace(ready, 1);  // the first call loads a library
  set_panic_report(report_caught);
  std::set_terminate(report_uncaught);
}

#endif

}  // namespace zuno

#ifndef __SANITIZE_ADDRESS__
// In place of the C++ library's, for whatever throws in this program or in the library itself.
extern "C" [[noreturn]] void __cxa_throw(void* exception, void* type, void (*destroy)(void*)) {
  using Throw = void (*)(void*, void*, void (*)(void*));
  static const auto library = reinterpret_cast<Throw>(dlsym(RTLD_NEXT, "__cxa_throw"));
  zuno::thrown_depth = backtrace(zuno::thrown_at, zuno::most_frames);
  library(exception, type, destroy);
  __builtin_unreachable();
}
#endif
