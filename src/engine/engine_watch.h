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
  std::atomic<uint64_t> busy_since_ms{0};   // wall clock, ms since 1970; 0 = idle
  std::atomic<bool> recover_requested{false};  // recover a failed slide show even when that is switched off
};

// Names the work that begins now.
void set_engine_activity(EngineWatch& watch, std::string_view label);

}  // namespace zuno
