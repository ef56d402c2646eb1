#pragma once

#include <chrono>
#include <functional>
#include <string_view>

namespace zuno {

// Files of the data directory are written one after another by one thread, so that nobody else ever waits for
// the disk: not the engine at a take, not a fader. A write takes its own copy of the live state when its turn
// comes, so what lands last is the newest; asked for twice before its turn, it runs once. A write that answers false
// has failed (a recording may have filled the disk) and runs again every few seconds until it succeeds. A file that
// changes with every move of a fader is written once in `pause`.
void save_in_background(std::string_view file, std::function<bool()> write, std::chrono::milliseconds pause = {});

// Waits until everything asked for before is written, without pauses; false when the time ran out or a write still fails. For the
// orderly exit, and for tests.
bool wait_until_saved(std::chrono::milliseconds limit = std::chrono::seconds(5));
// Runs whatever waits a last time, here and now: what the writes read from is about to go.
void finish_saving();

}  // namespace zuno
