#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// The program's place on the operator's desktop: the browser engine behind the web windows and the event loop
// of the UI thread, which is the thread that calls run_desktop.
struct DesktopOptions {
  std::string program;                          // path of the program file
  std::filesystem::path browser_data;           // cookies, local storage, camera ids
  std::vector<std::string> browser_switches;    // "--disable-gpu"
  bool software_drawing = false;                // draw windows without OpenGL
};

// Runs `set_up` on the UI thread, then the event loop until end_desktop. The answer is the exit code; an error
// of `set_up` or of the desktop itself ends the loop at once.
Result<int> run_desktop(const DesktopOptions& options, std::function<Result<>()> set_up);

// Ends the event loop: windows disappear, what pages stored is written. Any thread.
void end_desktop(int exit_code);

// A graphics processor that the browser engine could draw with.
bool has_render_device();

}  // namespace zuno
