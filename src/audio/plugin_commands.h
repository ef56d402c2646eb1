#pragma once

#include "state/app.h"

namespace zuno {

// The plug-ins of the sound dialogs: which there are, their settings, their own windows.
void add_plugin_commands(App& app);

}  // namespace zuno
