#include "base/thread.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <exception>
#include <system_error>

#include "base/log.h"

namespace zuno {

namespace {
thread_local std::string thread_name;
}

const std::string& current_thread_name() {
  if (thread_name.empty()) thread_name = gettid() == getpid() ? "main" : "<unnamed>";
  return thread_name;
}

void prefer_this_thread() { setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), -10); }

void guarded(std::string_view what, const std::function<void()>& body) {
  try {
    body();
  } catch (const std::exception& problem) {
    log_error("zuno::panic", "PANIC in thread '{}' ({}): {}", current_thread_name(), what, problem.what());
  } catch (...) {
    log_error("zuno::panic", "PANIC in thread '{}' ({}): unknown exception", current_thread_name(), what);
  }
}

Result<std::thread> start_thread(std::string name, std::function<void()> body) {
  try {
    return std::thread([name = std::move(name), body = std::move(body)] {
      thread_name = name;
      pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
      guarded(name, body);
    });
  } catch (const std::system_error& refusal) {
    return fail(refusal.code().message());
  }
}

bool start_detached(std::string name, std::function<void()> body) {
  auto started = start_thread(name, std::move(body));
  if (!started) {
    log_error("zuno::thread", "cannot start thread {}: {}", name, started.error().full());
    return false;
  }
  started->detach();
  return true;
}

Result<> run_nicely(std::string name, int niceness, const std::function<void()>& body) {
  std::thread thread = TRY(start_thread(std::move(name), [&] {
    setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), niceness);
    body();
  }));
  thread.join();
  return {};
}

}  // namespace zuno
