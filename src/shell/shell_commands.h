#pragma once

#include "state/app.h"

namespace zuno {

// The commands of the program itself: its log, language, graphics and exit.
void add_shell_commands(App& app);

}  // namespace zuno
