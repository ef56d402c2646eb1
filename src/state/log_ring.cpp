/*
 * Holds the newest log entries in memory behind one lock and makes the time stamps they carry.
 * Writers add at the back, and readers get a copy, so nobody works through the list while holding
 * the lock.
 */
#include "state/log_ring.h"

#include <fmt/chrono.h>
#include <sys/time.h>

#include <deque>

#include "base/guarded.h"
#include "base/record_table.h"

namespace zuno {

namespace {
constexpr size_t ring_size = 300;
Guarded<std::deque<LogEntry>> ring;
}  // namespace

const JsonShape& json_shape(const LogEntry*) {
  static const RecordTable<LogEntry> table("LogEntry", {
      field<&LogEntry::time>("time"),
      field<&LogEntry::level>("level"),
      field<&LogEntry::msg>("msg"),
  });
  return table;
}

std::string local_time() {
  timeval now{};
  gettimeofday(&now, nullptr);
  tm parts{};
  tzset();  // the operator may have corrected the time zone
  localtime_r(&now.tv_sec, &parts);
  // Whole milliseconds, cut and not rounded: 42999 microseconds become ".042".
  return fmt::format("{:%Y-%m-%d %H:%M:%S}.{:03}", parts, now.tv_usec / 1000);
}

void remember_log(LogEntry entry) {
  auto held = ring.lock();
  held->push_back(std::move(entry));
  // One entry comes in per call, so dropping one is enough to keep the limit.
  if (held->size() > ring_size) held->pop_front();
}

std::vector<LogEntry> recent_logs() {
  auto held = ring.lock();
  return {held->begin(), held->end()};
}

}  // namespace zuno
