#pragma once

#include "base/result.h"
#include "state/app.h"

namespace zuno {

// Ends the program in order: what runs is stopped, what was changed is written. Does not return, except when an
// exit has begun already and `code` is 0. Never on the UI thread.
void exit_app(App& app, int code);

// The operator's two ways out; both return at once. A restart is refused while anything is on air or runs.
Result<> quit_app(App& app);
Result<> restart_app(App& app);

}  // namespace zuno
