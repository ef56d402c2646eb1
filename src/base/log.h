#pragma once

#include <fmt/format.h>

#include <functional>
#include <string>
#include <string_view>

namespace zuno {

// The one road for diagnostics. `target` is "zuno::" and the module's name ("zuno::worker"). Any thread may
// log at any time, but never while it holds a lock of the show, the settings or a channel.
enum class LogLevel { Error, Warn, Info };

using LogSink = std::function<void(LogLevel, std::string_view target, std::string_view message)>;

// Without a sink, errors and warnings go to the standard error output. Set once, before other threads start;
// an empty sink brings the first state back (tests).
void set_log_sink(LogSink sink);

void log_message(LogLevel level, std::string_view target, std::string_view message);

template <class... Args>
void log_error(std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
  log_message(LogLevel::Error, target, fmt::format(text, std::forward<Args>(args)...));
}
template <class... Args>
void log_warn(std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
  log_message(LogLevel::Warn, target, fmt::format(text, std::forward<Args>(args)...));
}
template <class... Args>
void log_info(std::string_view target, fmt::format_string<Args...> text, Args&&... args) {
  log_message(LogLevel::Info, target, fmt::format(text, std::forward<Args>(args)...));
}

}  // namespace zuno
