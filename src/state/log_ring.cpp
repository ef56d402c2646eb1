#include "state/log_ring.h"

#include <deque>
#include <mutex>

#include "base/record_table.h"

namespace zuno {

namespace {
constexpr size_t ring_size = 300;
std::mutex lock;
std::deque<LogEntry> ring;
}  // namespace

const JsonShape& json_shape(const LogEntry*) {
  static const RecordTable<LogEntry> table("LogEntry", {
      field<&LogEntry::time>("time"),
      field<&LogEntry::level>("level"),
      field<&LogEntry::msg>("msg"),
  });
  return table;
}

void remember_log(LogEntry entry) {
  std::lock_guard guard(lock);
  ring.push_back(std::move(entry));
  if (ring.size() > ring_size) ring.pop_front();
}

std::vector<LogEntry> recent_logs() {
  std::lock_guard guard(lock);
  return {ring.begin(), ring.end()};
}

}  // namespace zuno
