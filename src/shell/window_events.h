#pragma once

#include "model/settings.h"
#include "platform/web_window.h"
#include "state/app.h"

namespace zuno {

// What the program does when the operator or the desktop closes, moves or activates one of its windows.
WebWindowEvents make_window_events(App& app);

// Keeps the place of a multiview window that is shown as a window; anything else changes nothing.
void remember_multiview_place(AppSettings& settings, std::string_view label, Rect place);

}  // namespace zuno
