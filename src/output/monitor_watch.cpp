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
#include "output/status.h"
#include "state/app.h"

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

static void take_over_monitors(OutputChannel& channel, const std::vector<MonitorInfo>& monitors) {
  {
    auto state = channel.state.lock();
    if (state->monitors == monitors) return;
    state->monitors = monitors;
  }
  note_lost_monitor(channel);
  arrange_output_windows(channel);
  emit_output_status(channel);
}

static bool is_on_air(const ChannelPtr& channel) { return !channel->released && channel->state.lock()->program_cue; }

void start_monitor_watch(App& app) {
  start_detached("zuno-monitors", [&app] {
    while (!app.exiting) {
      std::this_thread::sleep_for(std::chrono::seconds(1));
      std::vector<MonitorInfo> monitors = list_monitors();
      std::vector<ChannelPtr> channels = list_channels(app);
      for (const ChannelPtr& channel : channels) take_over_monitors(*channel, monitors);
      // In a show nobody may touch the keyboard for long.
      if (std::ranges::any_of(channels, is_on_air)) keep_monitors_on();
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
