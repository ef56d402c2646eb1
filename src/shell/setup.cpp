#include "shell/setup.h"

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "output/channels.h"
#include "platform/page_bridge.h"
#include "platform/web_window.h"
#include "platform/window_tools.h"
#include "shell/connectivity.h"
#include "shell/dispatch.h"
#include "shell/language.h"
#include "shell/shell_commands.h"
#include "shell/window_events.h"
#include "state/events.h"

namespace zuno {

namespace {

// The page commands of every feature, one line each.
void add_commands(App& app) {
  add_shell_commands(app);
}

void make_outputs(App& app) {
  app.outputs = std::make_shared<OutputChannels>();
  const std::vector<OutputSettings> outputs = app.shared->show.lock()->outputs;
  for (size_t ch = 0; ch < outputs.size(); ++ch) {
    app.outputs->append(new_output_channel_state(app, ch, outputs[ch]));
  }
}

// What runs as long as the program does, one line each, in this order. All commands are there; no window is.
void start_threads(App&) {
  start_detached("zuno-online", connectivity_loop);
}

Result<> open_console() {
  WebWindowOptions console;
  console.label = "main";
  console.page = "index.html";
  console.title = format_main_window_title();
  console.size = Size{1600, 940};  // when it is not maximized
  console.minimum_size = Size{1200, 720};
  console.maximized = true;
  return create_web_window(console);
}

}  // namespace

Result<> set_up(App& app, const Arguments&) {
  set_event_sink(send_page_event);
  make_outputs(app);
  set_web_window_events(make_window_events(app));
  add_commands(app);
  set_page_call_handler([&app](PageCall call) { dispatch_command(app, std::move(call)); });
  if (!has_compositing_manager()) {
    log_warn("zuno", "{}",
             tr("No compositing manager is running: overlays will cover the picture with black",
                "Không có trình tổng hợp màn hình: lớp phủ sẽ che đen hình ảnh"));
  }

  start_threads(app);
  TRY(open_console());
  return {};
}

}  // namespace zuno
