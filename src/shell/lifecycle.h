#pragma once

#include "base/result.h"
#include "state/app.h"

namespace zuno {

// Ends the program in order: what runs is stopped, what was changed is written. Does not return, except when an
// exit has begun already and `code` is 0. Never on the UI thread.
void exit_app(App& app, int code);

// The operator's two ways out. Zuno stays when the last changes cannot be saved: before it quits, the console asks whether
// to leave without them. A restart is refused then, and while anything is on air or runs.
Result<> quit_app(App& app, bool without_changes = false);  // returns at once
Result<> restart_app(App& app);

}  // namespace zuno
