#pragma once

#include "shell/arguments.h"

namespace zuno {

// As long as the version before this one lies beside the program, no console of this one was ever open. Then another
// process watches the start: when it crashes, however early, the version before gets its place back and starts. Called
// first of all, before any thread.
void guard_first_start(const Arguments& arguments);

// A console is open, or the program ends as it should. Any thread.
void end_start_guard();

}  // namespace zuno
