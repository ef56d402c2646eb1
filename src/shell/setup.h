#pragma once

#include "base/result.h"
#include "state/app.h"

namespace zuno {

// Turns the prepared process into the running program; on the UI thread, once, before any window exists.
Result<> set_up(App& app);

}  // namespace zuno
