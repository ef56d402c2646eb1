#include "shell/logger.h"

#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "base/record.h"
#include "base/thread.h"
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
    if (stamp != stamp_) {
      stamp_ = stamp;
      auto opened = open_log_file(stamp);
      file_ = opened ? std::move(*opened) : FileDescriptor();
    }
    // One call a line: those of a second instance never mix with ours.
    if (file_ && ::write(file_.get(), line.data(), line.size()) < 0) return;
  }

 private:
  std::string stamp_;
  FileDescriptor file_;
};

// Writes the lines on a thread of its own: the disk may stand still, and the show goes on. Whoever logs waits for the line
// all the same, so that a crash leaves its last words, but never for a disk that has taken too long already.
class LogWriter {
 public:
  void write(const LogEntry& entry) {
    std::unique_lock held(lock_);
    if (!runs_) {
      auto thread = start_thread("zuno-log", [this] { work(); });
      if (!thread) return file_.write(entry);
      thread->detach();
      runs_ = true;
    }
    if (waiting_.empty() && !writes_) busy_since_ = Clock::now();
    if (waiting_.size() == most_waiting) waiting_.pop_front();
    waiting_.push_back(entry);
    const uint64_t number = ++given_;
    changed_.notify_all();
    changed_.wait_until(held, busy_since_ + patience, [&] { return written_ >= number; });
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::milliseconds patience{100};
  static constexpr size_t most_waiting = 10'000;

  void work() {
    prefer_this_thread();  // others wait for it
    std::unique_lock held(lock_);
    while (true) {
      changed_.wait(held, [&] { return !waiting_.empty(); });
      const LogEntry entry = std::move(waiting_.front());
      waiting_.pop_front();
      const uint64_t number = given_ - waiting_.size();
      busy_since_ = Clock::now();
      writes_ = true;
      held.unlock();
      file_.write(entry);
      held.lock();
      writes_ = false;
      written_ = number;
      changed_.notify_all();
    }
  }

  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<LogEntry> waiting_;
  uint64_t given_ = 0, written_ = 0;  // the last line of each
  Clock::time_point busy_since_;      // with one line
  bool writes_ = false, runs_ = false;
  LogFile file_;  // of the thread
};

std::string_view level_name(LogLevel level) {
  return level == LogLevel::Error ? "ERROR" : level == LogLevel::Warn ? "WARN" : "INFO";
}

}  // namespace

bool is_logged(LogLevel level, std::string_view target) {
  return level != LogLevel::Info || target.starts_with("zuno");
}

void install_logger() {
  static LogWriter& file = *new LogWriter;  // threads log until the process is gone
  set_log_sink([](LogLevel level, std::string_view target, std::string_view message) {
    if (!is_logged(level, target)) return;
    const LogEntry entry{local_time(), std::string(level_name(level)), std::string(message)};
    file.write(entry);
    remember_log(entry);
    emit_event("main", "log", record_to_text(entry));
  });
}

}  // namespace zuno
