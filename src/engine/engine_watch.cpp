/*
 * Stores the label of the work that begins, then its start in monotonic milliseconds, which marks
 * the engine as busy.
 */
#include "engine/engine_watch.h"

#include <chrono>

namespace zuno {

void set_engine_activity(EngineWatch& watch, std::string_view label) {
  *watch.activity.lock() = label;
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  watch.busy_since_ms = static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

}  // namespace zuno
