#include "engine/engine_watch.h"

#include <chrono>

namespace zuno {

void set_engine_activity(EngineWatch& watch, std::string_view label) {
  *watch.activity.lock() = label;
  auto since_1970 = std::chrono::system_clock::now().time_since_epoch();
  auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(since_1970).count();
  watch.busy_since_ms = ms > 0 ? static_cast<uint64_t>(ms) : 0;
}

}  // namespace zuno
