#include "output/walls.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/geometry.h"
#include "output/output_windows.h"
#include "output/page_drawn.h"
#include "output/status.h"
#include "output/wall_place.h"
#include "output/window_order.h"
#include "platform/web_window.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;

std::atomic<int> holders{0};
std::atomic<bool> first_is_drawn{false};
Guarded<std::optional<Rect>> screen_of_show;  // where the first wall stands in place of Program

MultiviewCfg settings_of(App& app, const Wall& wall) { return (*app.shared->settings.lock()).*wall.settings; }

template <class Condition>
bool wait_until(std::chrono::milliseconds limit, Condition condition) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!condition()) {
    if (std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(10ms);
  }
  return true;
}

std::vector<std::string> monitors_of_screens(App& app) {
  std::vector<std::string> names;
  for (const ChannelPtr& channel : list_channels(app)) names.push_back(get_output_settings(*channel).monitor);
  return names;
}

// The lowest window of a screen of the show that lies there; the wall must not cover it, not even for a moment.
WindowId find_screen_window(App& app, const Rect& rect) {
  for (const ChannelPtr& channel : list_channels(app)) {
    const auto order = channel->state.lock()->arranged;
    const bool on_monitor = order && order->on_screen && !order->anchor && !order->shown.empty();
    if (on_monitor && order->on_screen->overlaps(rect)) return order->shown.front().window;
  }
  return 0;
}

// Until the page shows all as it is to be now.
void wait_until_drawn(App& app, const Wall& wall, const WallPlace& place) {
  const std::string layout = Json(settings_of(app, wall).layout).dump();
  wait_until(5s, [&] {
    // The window manager has a word in the size of an ordinary window.
    const std::optional<Rect> rect = place.framed ? web_window_rect(wall.label) : place.rect;
    return !rect || evaluate_script(wall.label, fmt::format("isDrawn({}, {}, {})", rect->w, rect->h, layout)) == Json(true);
  });
}

// None for a wall that is switched off and that nobody needs.
std::optional<WallPlace> wanted_place(App& app, const Wall& wall, std::optional<Rect> standing) {
  const bool is_first = &wall == &walls[0];
  const std::optional<Rect> screen = *screen_of_show.lock();
  if (is_first && screen) return WallPlace{*screen};
  const MultiviewCfg settings = settings_of(app, wall);
  if (settings.mode != "off") return find_wall_place(settings, list_monitors(), standing, monitors_of_screens(app));
  return is_first && holders > 0 ? std::optional(parked_wall) : std::nullopt;
}

// Held while a wall gets its place.
std::mutex& placing() {
  static std::mutex& lock = *new std::mutex;
  return lock;
}
// Which walls are ordinary windows now; guarded by that lock.
std::set<std::string_view>& framed_walls() {
  static auto& labels = *new std::set<std::string_view>;
  return labels;
}

// One without a frame comes above everything at first: out of sight, until it gets its place.
Rect first_rect(const WallPlace& place) {
  return place.framed ? place.rect : Rect{-32000, -32000, place.rect.w, place.rect.h};
}

bool create_wall(const Wall& wall, const WallPlace& place) {
  wait_for_initial_outputs();
  std::lock_guard held(window_creation_lock());
  WebWindowOptions options;
  options.label = wall.label;
  options.page = "multiview.html";
  options.title = wall.title;
  options.rect = first_rect(place);
  options.frame = place.framed;
  if (const auto created = create_web_window(options); !created) {
    log_warn("zuno::multiview", "Multiview window: {}", created.error().full());
    return false;
  }
  set_page_muted(wall.label, true);  // what our pages play is in the recording
  log_info("zuno::multiview", "{}", tr("Multiview window created", "Đã tạo cửa sổ Multiview"));
  return true;
}

void place_unframed(App& app, WindowId window, const Rect& rect) {
  const WindowId screen = find_screen_window(app, rect);
  place_window(window, rect, screen ? Placement::BelowOther : Placement::Topmost, screen);
  // Over the console it needs the keyboard: Escape makes it a window again.
  const Rect console = web_window_rect("main").value_or(Rect{});
  if (!screen && rect.overlaps({console.x + console.w / 2, console.y + console.h / 2, 1, 1})) bring_to_front(window);
}

// A minimised window, and one on another workspace, has no picture to record: it is switched off, and drawn out of sight.
void put_away_minimised(App& app) {
  const Wall& wall = walls[0];
  const bool is_minimised = [&] {
    std::lock_guard held(placing());
    const WindowId window = native_window(wall.label);
    return window && framed_walls().contains(wall.label) && !is_window_shown(window);
  }();
  if (is_minimised) change_wall(app, wall, [](MultiviewCfg& settings) { settings.mode = "off"; });
}

void show_wall_on(OutputChannel& channel, bool on) {
  if (std::exchange(channel.state.lock()->shows_wall, on) == on) return;
  arrange_output_windows(channel);
  emit_output_status(channel);
}

// The first screen that is to show the multiview gives its place to the first wall. Whatever comes is there before the
// other goes.
void follow_screens(App& app) {
  static std::mutex& one_at_a_time = *new std::mutex;
  std::lock_guard held(one_at_a_time);
  const std::vector<ChannelPtr> channels = list_channels(app);
  const auto chosen =
      std::ranges::find_if(channels, [](const ChannelPtr& channel) { return get_output_settings(*channel).multiview; });
  const auto rect = chosen != channels.end() && !(*chosen)->released ? get_output_monitor_rect(**chosen) : std::nullopt;
  for (const ChannelPtr& channel : channels) {
    if (!rect || channel != *chosen) show_wall_on(*channel, false);
  }
  if (std::exchange(*screen_of_show.lock(), rect) != rect) {
    wait_until_arranged();
    apply_wall(app, walls[0]);
  }
  if (!rect) return;
  wait_until_drawn(app, walls[0], {*rect});
  show_wall_on(**chosen, true);
}

// The crew looks for the wall when its monitor is lost, is back or has another size.
void log_new_place(App& app, const Wall& wall, const std::vector<MonitorInfo>& before, const std::vector<MonitorInfo>& now) {
  const MultiviewCfg settings = settings_of(app, wall);
  if (settings.mode != "fullscreen") return;
  const auto standing = web_window_rect(wall.label);
  const auto place_on = [&](const std::vector<MonitorInfo>& monitors) {
    return find_wall_place(settings, monitors, standing, monitors_of_screens(app)).rect;
  };
  const Rect rect = place_on(now);
  if (rect == place_on(before)) return;
  const std::string size = rect == parked_wall.rect ? "-" : fmt::format("{}x{}", rect.w, rect.h);
  log_info("zuno::multiview", "{}", trf("Multiview: screen changed ({})", "Multiview: màn hình thay đổi ({})", size));
}

}  // namespace

void apply_wall(App& app, const Wall& wall) {
  std::lock_guard held(placing());
  const std::optional<Rect> standing = web_window_rect(wall.label);
  const auto place = wanted_place(app, wall, standing);
  const bool is_first = &wall == &walls[0];
  if (is_first && standing != (place ? std::optional(place->rect) : std::nullopt)) first_is_drawn = false;
  if (!place) {
    destroy_web_window(wall.label);
    wait_until(1s, [&] { return !has_web_window(wall.label); });  // whoever comes next makes a new one
    return;
  }

  const bool was_framed = standing && framed_walls().contains(wall.label);
  if (!standing) {
    if (!create_wall(wall, *place)) return;
  } else if (was_framed != place->framed) {
    set_web_window_frame(wall.label, place->framed, first_rect(*place));
  }
  if (place->framed) framed_walls().insert(wall.label);
  else framed_walls().erase(wall.label);
  const WindowId window = native_window(wall.label);
  keep_window_painting(window);
  if (place->framed) wait_until(5s, [&] { return is_window_shown(window); });
  else if (was_framed || standing != place->rect) place_unframed(app, window, place->rect);
  arrange_all_outputs(app);  // a new window may have come above them
  if (!is_first || holders == 0) return;
  wait_until_drawn(app, wall, *place);
  if (const auto rect = web_window_rect(wall.label)) wait_until_page_drawn(std::string(wall.label), rect->w, 5s);
  first_is_drawn = true;
}

void change_wall(App& app, const Wall& wall, const std::function<void(MultiviewCfg&)>& change) {
  change((*app.shared->settings.lock()).*wall.settings);
  app.shared->save_settings();
  apply_wall(app, wall);
  const MultiviewCfg now = settings_of(app, wall);
  log_info("zuno::multiview", "Multiview: {} ({})", now.mode, now.layout);
  emit_event("main", "multiview", record_to_text(now));
}

std::shared_ptr<void> hold_first_wall(App& app) {
  if (holders++ == 0) put_away_minimised(app);
  follow_screens(app);  // a change of theirs that is still to come would move it, and the recording begin with black
  apply_wall(app, walls[0]);  // also waits for another one who is at it
  return {nullptr, [&app](void*) {
            if (--holders == 0) apply_wall(app, walls[0]);
          }};
}

bool is_first_wall_held() { return holders > 0; }

WindowId first_wall_window() { return first_is_drawn ? native_window(walls[0].label) : 0; }

bool is_on_screen_of_show(const Wall& wall) { return &wall == &walls[0] && *screen_of_show.lock(); }

void start_walls(App& app) {
  on_outputs_changed(follow_screens);
  start_detached("zuno-multiview", [&app] {
    wait_for_initial_outputs();
    std::vector<MonitorInfo> known;
    while (!app.exiting) {
      if (const auto monitors = list_monitors(); monitors != known) {
        const auto before = std::exchange(known, monitors);
        guarded("placing the multiviews", [&] {
          follow_screens(app);
          for (const Wall& wall : walls) {
            if (!before.empty()) log_new_place(app, wall, before, monitors);
            if (settings_of(app, wall).mode != "off") apply_wall(app, wall);
          }
        });
      }
      if (is_first_wall_held()) put_away_minimised(app);
      std::this_thread::sleep_for(is_first_wall_held() ? 100ms : 1000ms);
    }
  });
}

}  // namespace zuno
