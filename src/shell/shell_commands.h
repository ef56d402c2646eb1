#pragma once

#include "state/app.h"

namespace zuno {

// The commands of the program itself: its log, language, graphics, exit, and the few by which pages report or
// take the keyboard.
void add_shell_commands(App& app);

}  // namespace zuno
