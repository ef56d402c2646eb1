#pragma once

#include <string>
#include <string_view>

#include "state/app.h"

namespace zuno {

// "Zuno 0.8.80 - Presentation Control" in the present language.
std::string format_main_window_title();

// Switches every text that the operator sees, in all windows, and answers the code now in force: "vi" or "en".
std::string apply_language(App& app, std::string_view code);

}  // namespace zuno
