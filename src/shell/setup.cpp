#include "shell/setup.h"

#include "platform/page_bridge.h"
#include "platform/web_window.h"
#include "shell/dispatch.h"
#include "shell/shell_commands.h"
#include "state/events.h"

namespace zuno {

namespace {

// The commands of every feature, one line each.
void add_commands(App& app) {
  add_shell_commands(app);
}

// Threads that run as long as the program does, one line each, in this order. The commands and all of `app`
// are ready; no window exists yet.
void start_threads(App&) {
}

Result<> open_console() {
  WebWindowOptions console;
  console.label = "main";
  console.page = "index.html";
  console.title = main_window_title();
  console.size = Size{1600, 940};
  console.minimum_size = Size{1200, 720};
  console.maximized = true;
  return create_web_window(console);
}

}  // namespace

Result<> set_up(App& app) {
  add_commands(app);
  set_event_sink(send_page_event);
  set_page_call_handler([&app](PageCall call) { dispatch_command(app, std::move(call)); });
  start_threads(app);
  TRY(open_console());
  return {};
}

}  // namespace zuno
