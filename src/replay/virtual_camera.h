#pragma once

#include "base/json.h"
#include "base/result.h"

namespace zuno {

struct App;

// Program as a camera of this computer, for video calls and the like. It has the name, source and size of the program's
// NDI output, and costs next to nothing while no program looks.

// `ndiOn`: it runs; `ndiName`: what it is called; `webcam`: the same, or null when this computer has no PipeWire for it.
// May wait a moment.
Json get_vcam_info(App& app);
// Switches it on or off and answers what get_vcam_info does. Without PipeWire it stays off, which is no error.
Result<Json> switch_virtual_camera(App& app, bool on);

void add_virtual_camera_commands(App& app);

}  // namespace zuno
