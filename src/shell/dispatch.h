#pragma once

#include "platform/page_bridge.h"
#include "state/app.h"

namespace zuno {

// Finds the command that a page calls and runs it where it belongs: on the UI thread, on the worker pool or on
// the pool for work that waits. Never waits itself; the page gets exactly one answer.
void dispatch_command(const App& app, PageCall call);

}  // namespace zuno
