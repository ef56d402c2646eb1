#pragma once

#include "platform/page_bridge.h"
#include "state/app.h"

namespace zuno {

// Runs the command that a page calls, in the order of that page's calls. Never waits; the page gets exactly one answer.
void dispatch_command(const App& app, PageCall call);

}  // namespace zuno
