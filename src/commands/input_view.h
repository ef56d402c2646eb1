#pragma once

#include "base/geometry.h"

namespace zuno {

struct App;

// One input large, above the console: the operator clicks the button in its tile, looks, and clicks again. On Program it
// is what the audience sees.

// Where it lies on that monitor.
Rect input_view_rect(Rect monitor);

// Opening a window takes a moment, so it is made soon after the start, on a thread of its own.
void prepare_input_view(App& app);

}  // namespace zuno
