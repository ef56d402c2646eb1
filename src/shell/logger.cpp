#include "shell/logger.h"

#include <unistd.h>

#include <mutex>

#include "base/record.h"
#include "state/data_dir.h"
#include "state/events.h"
#include "state/log_ring.h"

namespace zuno {

namespace {

// "2024-03-05 14:07:09.042" -> "20240305"
std::string day_stamp(const std::string& time) { return time.substr(0, 4) + time.substr(5, 2) + time.substr(8, 2); }

// The file of the day of the last line. Without one (the disk is full, the folder is gone) nothing is written
// until the next day begins.
class LogFile {
 public:
  void write(const LogEntry& entry) {
    const std::string stamp = day_stamp(entry.time);
    const std::string line = fmt::format("{} [{}] {}\n", entry.time, entry.level, entry.msg);
    std::lock_guard guard(lock_);
    if (stamp != stamp_) {
      stamp_ = stamp;
      auto opened = open_log_file(stamp);
      file_ = opened ? std::move(*opened) : FileDescriptor();
    }
    // One call a line: lines of several threads, and of a second instance, never mix.
    if (file_ && ::write(file_.get(), line.data(), line.size()) < 0) return;
  }

 private:
  std::mutex lock_;
  std::string stamp_;
  FileDescriptor file_;
};

std::string_view level_name(LogLevel level) {
  return level == LogLevel::Error ? "ERROR" : level == LogLevel::Warn ? "WARN" : "INFO";
}

}  // namespace

bool is_logged(LogLevel level, std::string_view target) {
  return level != LogLevel::Info || target.starts_with("zuno");
}

void install_logger() {
  static LogFile& file = *new LogFile;  // threads log until the process is gone
  set_log_sink([](LogLevel level, std::string_view target, std::string_view message) {
    if (!is_logged(level, target)) return;
    const LogEntry entry{local_time(), std::string(level_name(level)), std::string(message)};
    file.write(entry);
    remember_log(entry);
    emit_event("main", "log", record_to_text(entry));
  });
}

}  // namespace zuno
