#include <fmt/format.h>
#include <unistd.h>

#include <cstdio>

#include "platform/desktop.h"
#include "shell/setup.h"

using namespace zuno;

int main(int, char** argv) {
  DesktopOptions desktop;
  desktop.program = argv[0];
  desktop.browser_data = std::filesystem::path(getenv("ZUNO_DATA_DIR") ? getenv("ZUNO_DATA_DIR") : "/tmp/zuno") / "EBWebView";
  desktop.software_drawing = !has_render_device();
  if (desktop.software_drawing) desktop.browser_switches = {"--disable-gpu"};

  App& app = *new App;  // detached threads use it until the process is gone
  auto ended = run_desktop(desktop, [&app] { return set_up(app); });
  if (!ended) fmt::print(stderr, "Zuno: {}\n", ended.error().full());
  fflush(nullptr);
  _exit(ended.value_or(1));
}
