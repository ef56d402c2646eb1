#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "base/result.h"

namespace zuno {

// The program's place on the operator's desktop: the browser engine behind the web windows and the event loop
// of the UI thread, which is the thread that calls run_desktop.
struct DesktopOptions {
  std::filesystem::path browser_data;  // cookies, local storage, camera ids
  std::string browser_arguments;       // "--disable-gpu --autoplay-policy=..."
  bool software_drawing = false;       // windows are drawn without OpenGL
};

// Runs `set_up` on the UI thread, then the event loop until end_desktop. The answer is the exit code; an error
// of `set_up` or of the desktop itself ends the loop at once.
Result<int> run_desktop(const DesktopOptions& options, std::function<Result<>()> set_up);

// Ends the event loop: windows disappear, what pages stored is written. Any thread.
void end_desktop(int exit_code);

// Tells whoever started the program from the desktop why it does not start; for 10 s at most. Does nothing when
// the standard error output is read by someone. Only without a running event loop.
void show_start_failure(const std::string& why);

// A graphics processor that the browser engine could draw with.
bool has_render_device();

}  // namespace zuno
