#include "base/log.h"

#include <cstdio>
#include <memory>
#include <mutex>

namespace zuno {

namespace {
std::mutex sink_lock;
std::shared_ptr<const LogSink> sink;

std::shared_ptr<const LogSink> current_sink() {
  std::lock_guard guard(sink_lock);
  return sink;
}
}  // namespace

void set_log_sink(LogSink new_sink) {
  auto held = new_sink ? std::make_shared<const LogSink>(std::move(new_sink)) : nullptr;
  std::lock_guard guard(sink_lock);
  sink = std::move(held);
}

void log_message(LogLevel level, std::string_view target, std::string_view message) {
  if (auto held = current_sink()) {
    (*held)(level, target, message);
  } else if (level != LogLevel::Info) {
    fmt::print(stderr, "{} {}: {}\n", level == LogLevel::Error ? "ERROR" : "WARN", target, message);
  }
}

}  // namespace zuno
