#include "output/monitor_watch.h"

#include <algorithm>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/geometry.h"
#include "output/status.h"
#include "platform/keep_awake.h"
#include "platform/web_window.h"
#include "state/app.h"
#include "state/running.h"

namespace zuno {

void note_lost_monitor(OutputChannel& channel) {
  std::string monitor;
  bool lost = false;
  {
    auto state = channel.state.lock();
    monitor = state->settings.monitor;
    lost = !monitor.empty() && std::ranges::find(state->monitors, monitor, &MonitorInfo::device) == state->monitors.end();
    if (std::exchange(state->lost, lost) == lost) return;
  }
  if (lost) {
    log_error("zuno::output", "{}{}", tr("Output screen lost ", "Mất màn hình đầu ra "), monitor);
  } else if (!monitor.empty()) {
    log_info("zuno::output", "{}", trf("Output screen {} reconnected", "Màn hình đầu ra {} đã kết nối lại", monitor));
  }
}

bool note_console_monitor(OutputChannel& channel, const Rect& console, bool agreed) {
  auto state = channel.state.lock();
  const std::optional<Rect> monitor = chosen_monitor(*state);
  const OverConsole before = state->over_console;
  if (!monitor || !monitor->overlaps(console)) {
    state->over_console = OverConsole::No;
  } else if (before == OverConsole::No || agreed) {
    const bool on_air = !std::holds_alternative<RenderNone>(state->program_render);
    state->over_console = on_air || agreed ? OverConsole::Allowed : OverConsole::Held;
  }
  return state->over_console != before;
}

// Whether the screen lies elsewhere now, or the monitors have changed.
static bool take_over_monitors(OutputChannel& channel, const std::vector<MonitorInfo>& monitors, const Rect& console) {
  const bool changed = std::exchange(channel.state.lock()->monitors, monitors) != monitors;
  if (!note_console_monitor(channel, console) && !changed) return false;
  note_lost_monitor(channel);
  arrange_output_windows(channel);
  emit_output_status(channel);
  return true;
}

// Also while nothing is on air: the audience would read "No signal".
static bool has_screen_on_monitor(App& app) {
  return std::ranges::any_of(list_channels(app), [](const ChannelPtr& channel) {
    return !channel->released && get_output_monitor_rect(*channel).has_value();
  });
}

namespace {

// The monitor on which the operator works. When it comes back (a laptop is opened again) or gets another place beside the
// others, some window managers leave the console on the projector, below Program, where nobody sees it.
class ConsolesHome {
 public:
  // Answers where the console stands now.
  std::string look(App& app, const std::vector<MonitorInfo>& monitors) {
    const auto find_home = [this](const std::vector<MonitorInfo>& in) { return std::ranges::find(in, home_, &MonitorInfo::device); };
    const std::string now = find_console_monitor(monitors).device;
    const auto home = find_home(monitors);
    const auto before = find_home(before_);
    const bool has_moved = home != monitors.end() && (before == before_.end() || before->rect != home->rect);
    if (has_moved && now != home_ && is_screens_monitor(app, now)) {
      move_web_window_to("main", home->rect);
    } else if (home != monitors.end() || home_.empty()) {
      home_ = now;  // the operator may move it
    }
    before_ = monitors;
    return now;
  }

 private:
  static bool is_screens_monitor(App& app, const std::string& device) {
    return std::ranges::any_of(list_channels(app), [&](const ChannelPtr& channel) { return get_output_settings(*channel).monitor == device; });
  }

  std::string home_;
  std::vector<MonitorInfo> before_;
};

}  // namespace

void start_monitor_watch(App& app) {
  start_detached("zuno-monitors", [&app] {
    ConsolesHome home;
    std::string console;
    while (!app.exiting) {
      const std::vector<MonitorInfo> monitors = list_monitors();
      const Rect console_rect = find_console_monitor(monitors).rect;
      bool changed = false;
      for (const ChannelPtr& channel : list_channels(app)) changed |= take_over_monitors(*channel, monitors, console_rect);
      if (changed) outputs_changed(app);
      const std::string now = home.look(app, monitors);
      if (std::exchange(console, now) != now) emit_outputs(app);
      std::this_thread::sleep_for(std::chrono::seconds(1));
    }
  });
  // In a show nobody may touch the keyboard for long.
  start_detached("zuno-awake", [&app] {
    while (!app.exiting) {
      keep_awake(has_screen_on_monitor(app) || !what_runs().empty());
      std::this_thread::sleep_for(std::chrono::seconds(1));
    }
  });
}

}  // namespace zuno
