#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/guarded.h"

namespace zuno {

// What the engine thread and those who watch over it tell each other.
struct EngineWatch {
  Guarded<std::string> activity;            // the last work the engine began
  std::atomic<uint64_t> busy_since_ms{0};   // monotonic clock, ms; 0 = idle
  std::atomic<bool> recover_requested{false};  // recover a failed slide show even when that is switched off
  std::atomic<bool> recovery_spent{false};     // one that fails within the next minutes is not recovered
  std::atomic<bool> recovery_given_up{false};  // one has failed and stays so
  std::atomic<uint32_t> hang_secs{0};          // after so long a stuck slide show is started again; 0 = not known yet
  std::atomic<bool> user_file_open{false};     // the office holds a file of the operator's, which must not be lost
  std::atomic<bool> force_restart{false};      // the operator wants it started again now
  std::atomic<bool> commands_rejected{false};  // it is there, but has refused every command for too long
};

// Names the work that begins now.
void set_engine_activity(EngineWatch& watch, std::string_view label);

}  // namespace zuno
