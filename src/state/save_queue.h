#pragma once

#include <chrono>
#include <functional>
#include <string_view>

namespace zuno {

// Files of the data directory are written one after another by one thread, so that nobody else ever waits for
// the disk: not the engine at a take, not a fader. A write takes its own copy of the live state when its turn
// comes, so what lands last is the newest; asked for twice before its turn, it runs once.
void save_in_background(std::string_view file, std::function<void()> write);

// Waits until everything asked for before is written; false when the time ran out. For the orderly exit, and
// for tests.
bool wait_until_saved(std::chrono::milliseconds limit = std::chrono::seconds(5));

}  // namespace zuno
