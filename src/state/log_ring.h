#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace zuno {

// The newest 300 lines of the log, for the console and the reports. The logger adds to them.
struct LogEntry {
  std::string time;   // local, "2024-03-05 14:07:09.042"
  std::string level;  // "ERROR", "WARN" or "INFO"
  std::string msg;
};
const JsonShape& json_shape(const LogEntry*);
// This moment, as LogEntry::time has it.
std::string local_time();

void remember_log(LogEntry entry);
std::vector<LogEntry> recent_logs();  // oldest first

}  // namespace zuno
