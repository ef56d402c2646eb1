#pragma once

#include <string_view>

namespace zuno {

struct App;

// The operator closes the window with this label; nothing happens when it is no monitor wall.
void switch_multiview_off(App& app, std::string_view label);

}  // namespace zuno
