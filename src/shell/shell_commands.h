#pragma once

#include <string>

#include "state/app.h"

namespace zuno {

void add_shell_commands(App& app);

// "Zuno 0.8.80 - Presentation Control" in the present language.
std::string main_window_title();

}  // namespace zuno
