#pragma once

#include <chrono>
#include <functional>
#include <string>

namespace zuno {

// The stages of the program's end, in their order.
enum class ExitStage {
  Files,   // what still writes files; engine and pages answer yet
  Engine,
  Rest,    // what only has to be let go
};

// Enters what a feature has to do before the program ends. The steps of a stage run side by side, each on a thread of
// its own, `name`; the next stage begins once all have ended or used up their `limit`. What they change in the settings
// is saved after the last.
void at_exit(ExitStage stage, std::string name, std::chrono::milliseconds limit, std::function<void()> step);

// For the exit routine. Returns after the last stage.
void run_exit_steps();

}  // namespace zuno
