#include "output/output_windows.h"

#include <algorithm>
#include <condition_variable>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "engine/requests.h"
#include "output/arrange.h"
#include "output/overlays.h"
#include "platform/web_window.h"
#include "state/app.h"
#include "state/startup.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;

struct ReadyFlag {
  std::mutex lock;
  std::condition_variable raised;
  bool up = false;
};
ReadyFlag& outputs_ready() {
  static ReadyFlag& flag = *new ReadyFlag;  // waited for by threads that nobody joins
  return flag;
}

struct WindowKind {
  std::string_view kind, page, title;
  bool on_top, transparent;
};
constexpr std::string_view blank = "about:blank";

Result<> create_missing(ScreenId number, std::initializer_list<WindowKind> kinds) {
  for (const WindowKind& kind : kinds) {
    WebWindowOptions options;
    options.label = window_label(kind.kind, number);
    if (has_web_window(options.label)) continue;
    options.page = kind.page;
    options.title = fmt::format("{} {}", kind.title, format_as(number) + 1);
    options.rect = Rect{-32000, -32000, 1280, 720};  // arranging brings it to its place
    options.frame = options.focusable = false;
    options.always_on_top = kind.on_top;
    options.transparent = kind.transparent;
    options.tells_when_drawn = kind.kind == "program" || kind.kind == "curtain";
    TRY(create_web_window(options));
    keep_window_painting(native_window(options.label));
  }
  return {};
}
}  // namespace

Result<> create_output_windows(ScreenId window_number) {
  return create_missing(window_number, {{"program", "program.html", "Zuno Program", true, false},
                                        {"curtain", "curtain.html", "Zuno Curtain", true, false},
                                        {"canva", blank, "Zuno Canva", false, false}});
}

Result<> create_output_windows_when_ready(ScreenId window_number) {
  wait_for_initial_outputs();
  std::lock_guard held(window_creation_lock());
  return create_output_windows(window_number);
}

void create_extra_windows(OutputChannel& channel) {
  wait_for_initial_outputs();
  Result<> created;
  {
    std::lock_guard held(window_creation_lock());
    if (channel.index == OutputChannel::no_index) return;  // removed meanwhile
    created = create_missing(channel.window_number, {{"overlay", "overlay.html", "Zuno Overlay", true, true},
                                                     {"canvapvw", blank, "Zuno Web A", false, false}});
  }
  if (!created) {
    if (channel.app.exiting) return;
    log_warn("zuno", "{}{}", tr("Cannot create the overlay / web preview windows: ",
                                "Không tạo được cửa sổ overlay / xem trước web: "), created.error().full());
    return;
  }
  set_page_muted(window_label("overlay", channel), channel.released);
  push_overlays(channel);
  arrange_output_windows(channel);  // also loads a page that was asked for before its window existed
}

static bool is_anything_moving(App& app) {
  return app.engine && std::ranges::any_of(app.engine->latest()->channels, [](const ChannelSnapshot& channel) {
    return channel.program && channel.program->info.playing;
  });
}

void spawn_extra_windows_thread(OutputChannel& channel, std::chrono::milliseconds delay) {
  if (is_background_task_disabled("extra")) return;
  start_detached("zuno-extra-windows", [channel = channel.shared_from_this(), delay] {
    std::this_thread::sleep_for(delay);
    // New windows hold up all pages for a moment, which nobody sees of a standing picture.
    while (!channel->hurried && !channel->app.exiting && is_anything_moving(channel->app)) std::this_thread::sleep_for(250ms);
    create_extra_windows(*channel);
  });
}

void hurry_extra_windows(OutputChannel& channel, std::string_view missing_kind) {
  if (channel.is_virtual || has_web_window(window_label(missing_kind, channel)) || channel.hurried.exchange(true)) return;
  spawn_extra_windows_thread(channel, std::chrono::milliseconds(0));
}

void close_output_windows(ScreenId window_number) {
  for (std::string_view kind : {"program", "curtain", "canva", "canvapvw", "overlay"}) {
    destroy_web_window(window_label(kind, window_number));
  }
}

void set_initial_outputs_ready() {
  std::lock_guard held(outputs_ready().lock);
  outputs_ready().up = true;
  outputs_ready().raised.notify_all();
}

void wait_for_initial_outputs() {
  std::unique_lock held(outputs_ready().lock);
  outputs_ready().raised.wait_for(held, std::chrono::seconds(120), [] { return outputs_ready().up; });
}

std::mutex& window_creation_lock() {
  static std::mutex& lock = *new std::mutex;
  return lock;
}

WindowId channel_window_handle(const OutputChannel& channel, std::string_view kind) {
  return native_window(window_label(kind, channel));
}

}  // namespace zuno
