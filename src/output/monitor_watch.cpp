#include "output/monitor_watch.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <thread>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/geometry.h"
#include "output/status.h"
#include "platform/keep_awake.h"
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

// Whether they have changed.
static bool take_over_monitors(OutputChannel& channel, const std::vector<MonitorInfo>& monitors) {
  {
    auto state = channel.state.lock();
    if (state->monitors == monitors) return false;
    state->monitors = monitors;
  }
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

void start_monitor_watch(App& app) {
  start_detached("zuno-monitors", [&app] {
    std::string console;
    while (!app.exiting) {
      std::this_thread::sleep_for(std::chrono::seconds(1));
      const std::vector<MonitorInfo> monitors = list_monitors();
      bool changed = false;
      for (const ChannelPtr& channel : list_channels(app)) changed |= take_over_monitors(*channel, monitors);
      if (changed) outputs_changed(app);
      // The operator may move it.
      const std::string now = find_console_monitor(monitors).device;
      if (std::exchange(console, now) != now) emit_outputs(app);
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

bool is_background_task_disabled(std::string_view name) {
  const char* value = std::getenv("ZUNO_NO_BG");
  if (!value) return false;
  std::string_view names = value;
  if (names == "all" || names == "1") return true;
  return std::ranges::any_of(names | std::views::split(','),
                             [&](auto part) { return trimmed(std::string_view(part.begin(), part.end())) == name; });
}

}  // namespace zuno
