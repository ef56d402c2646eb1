/*
 * Hands each message to one process-wide sink, or prints errors and warnings to stderr while none
 * is set.
 */
#include "base/log.h"

#include <cstdio>
#include <memory>

#include "base/guarded.h"

namespace zuno {

namespace {
// Threads that nobody joins log until the process is gone.
Guarded<std::shared_ptr<const LogSink>>& sink() {
  static auto& only = *new Guarded<std::shared_ptr<const LogSink>>;
  return only;
}
}  // namespace

void set_log_sink(LogSink new_sink) {
  *sink().lock() = new_sink ? std::make_shared<const LogSink>(std::move(new_sink)) : nullptr;
}

void log_message(LogLevel level, std::string_view target, std::string_view message) {
  // Holding a copy of the pointer keeps the sink alive during the call, even if set_log_sink()
  // replaces it meanwhile.
  if (auto held = sink().copy()) {
    (*held)(level, target, message);
  } else if (level != LogLevel::Info) {
    fmt::print(stderr, "{} {}: {}\n", level == LogLevel::Error ? "ERROR" : "WARN", target, message);
  }
}

}  // namespace zuno
