#pragma once

#include "base/result.h"
#include "shell/arguments.h"
#include "state/app.h"

namespace zuno {

// Turns the prepared process into the running program. On the UI thread, once, before any window exists; it
// starts everything and waits for nothing.
Result<> set_up(App& app, const Arguments& arguments);

}  // namespace zuno
