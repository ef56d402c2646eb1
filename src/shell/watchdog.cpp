#include "shell/watchdog.h"

#include <algorithm>
#include <thread>

#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "engine/requests.h"
#include "output/channels.h"
#include "output/curtain.h"
#include "platform/process.h"
#include "platform/window_tools.h"
#include "shell/slide_show_health.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = SlideShowHealth::Clock;

constexpr std::string_view target = "zuno::watchdog";
constexpr uint64_t long_request_ms = 6000;

enum class Phase : uint8_t { Sleep, Settings, Outputs, DialogCheck, EngineBusy, ResponsiveCheck, Recover };
constexpr std::string_view phase_names[] = {"sleep",       "settings",         "outputs", "dialog check",
                                            "engine busy", "responsive check", "recover"};

// What the second thread sees of the first. The clock is the monotonic one: setting the machine's clock must not end a
// slide show that is well.
struct Progress {
  std::atomic<Phase> phase{Phase::Sleep};
  std::atomic<int64_t> heartbeat_ms{0};  // 0: not begun yet
  std::atomic<int> process{0};           // of the slide show that is looked after
  std::atomic<bool> auto_recover{false};

  void enter(Phase next) { phase = next; }
  void beat() { heartbeat_ms = now_ms(); }
  static int64_t now_ms() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count();
  }
};
Progress& progress() {
  static Progress& all = *new Progress;
  return all;
}

void emit_ppt_health(const SlideShowHealth::Notice& notice) {
  std::string json = "{\"state\":";
  append_json_string(json, notice.state);
  json += ",\"message\":";
  append_json_string(json, notice.message);
  json += notice.can_force ? ",\"canForce\":true}" : ",\"canForce\":false}";
  emit_event("main", "ppt-health", std::move(json));
}

struct ShownShow {
  ChannelPtr channel;
  WindowId window = 0;
};
// On the first screen that shows one.
std::optional<ShownShow> find_slide_show(App& app) {
  for (const ChannelPtr& channel : list_channels(app)) {
    auto state = channel->state.lock();
    auto* show = std::get_if<RenderNative>(&state->program_render);
    if (show && channel->host_window) return ShownShow{channel, static_cast<WindowId>(show->window)};
  }
  return {};
}

bool has_ended(App& app, const ShownShow& show) {
  const EngineSnapshotPtr state = app.engine->latest();
  return std::ranges::any_of(state->channels, [&](const ChannelSnapshot& channel) {
    return channel.window == show.channel->window_number && channel.program &&
           channel.program->info.state == SessionState::Error;
  });
}

uint32_t hang_limit(App& app) { return std::clamp(app.shared->settings.lock()->ppt_hang_secs, 3u, 120u); }

void log_failed_kill(int process, const Error& error) {
  log_error(target, "{}", trf("Cannot kill PowerPoint ({}): {}", "Không tắt được PowerPoint ({}): {}", process, error.full()));
}

// The picture first, while it is still there; the request before the end of the program, so that the engine finds it
// when the show fails; and the picture on the screen last: the show's own window keeps it until then.
void restart_powerpoint(App& app, SlideShowHealth& health, const ShownShow& show, const std::string& reason) {
  progress().enter(Phase::Recover);
  progress().beat();
  std::optional<std::string> picture;
  if (get_curtain_mode(*show.channel) == CurtainMode::None) {
    if (auto taken = capture_hold_frame(*show.channel)) picture = std::move(*taken);
  }
  app.engine->watch().recover_requested = true;
  const int process = process_of_window(show.window);
  if (process) {
    if (auto ended = kill_process(process); ended) {
      log_error(target, "{}", trf("PowerPoint {}: killed process {}, recovering the slide show",
                                  "PowerPoint {}: đã tắt tiến trình {}, đang khôi phục slide show", reason, process));
    } else {
      log_failed_kill(process, ended.error());
    }
  } else {
    log_error(target, "{}", trf("PowerPoint {}: process not found (window is gone), recovering",
                                "PowerPoint {}: không tìm thấy tiến trình (cửa sổ đã mất), đang khôi phục", reason));
  }
  progress().process = 0;
  progress().beat();
  const bool held = picture.has_value();
  if (held) {
    start_detached("zuno-hold", [channel = show.channel, picture = std::move(*picture)] { hold_picture(*channel, picture); });
  }
  emit_ppt_health(health.restarted(show.window, process, held, Clock::now()));
}

class Watchdog {
 public:
  explicit Watchdog(App& app) : app_(app) {}

  void look() {
    EngineWatch& watch = app_.engine->watch();
    progress().enter(Phase::Settings);
    SlideShowHealth::Sight sight;
    sight.hang_secs = hang_limit(app_);
    const bool auto_recover = app_.shared->settings.lock()->ppt_auto_recover;
    watch.hang_secs = sight.hang_secs;
    progress().auto_recover = auto_recover;
    sight.may_restart = auto_recover && !watch.user_file_open;
    sight.asks_first = auto_recover && watch.user_file_open;
    sight.spent = watch.recovery_spent;
    sight.given_up = watch.recovery_given_up;

    progress().enter(Phase::Outputs);
    const auto show = find_slide_show(app_);
    sight.process = show ? process_of_window(show->window) : 0;
    progress().process = sight.process;
    if (show) held_channel_ = show->channel;

    progress().enter(Phase::DialogCheck);
    sight.force = watch.force_restart.exchange(false);
    sight.rejected = watch.commands_rejected.exchange(false);
    progress().enter(Phase::EngineBusy);
    report_busy_engine(watch);

    progress().enter(Phase::ResponsiveCheck);
    if (show) {
      sight.window = show->window;
      sight.embedded = get_child_window(show->channel->host_window) == show->window;
      sight.ended = has_ended(app_, *show);
      sight.answers = is_window_responsive(show->window);
    }
    sight.now = Clock::now();
    sight.works = works(sight.process, sight.now);
    const SlideShowHealth::Orders orders = health_.look(sight);
    for (const auto& notice : orders.notices) emit_ppt_health(notice);
    if (orders.lift_hold && held_channel_) lift_hold(*held_channel_);
    if (orders.restart && show) restart_powerpoint(app_, health_, *show, *orders.restart);
  }

 private:
  // A frozen or waiting program gets no processor time; one that only starves for it gets some every second.
  bool works(int process, Clock::time_point now) {
    const auto used = processor_time(process);
    if (std::exchange(processor_time_, used) < used) worked_ = now;
    return now - worked_ < 1s;
  }

  void report_busy_engine(EngineWatch& watch) {
    const uint64_t since = watch.busy_since_ms, now = static_cast<uint64_t>(Progress::now_ms());
    if (since == 0) busy_reported_ = false;
    if (since == 0 || busy_reported_ || now < since + long_request_ms) return;
    busy_reported_ = true;
    const std::string activity = watch.activity.copy();
    const uint64_t seconds = (now - since) / 1000;
    log_warn(target, "{}", trf("Engine thread busy {} s ({})", "Thread engine bận {} s ({})", seconds, activity));
    emit_ppt_health({"busy", trf("Long-running operation ({}, {} s)…", "Đang xử lý lâu ({}, {} s)…", activity, seconds), false});
  }

  App& app_;
  SlideShowHealth health_;
  ChannelPtr held_channel_;  // the last one that showed a slide show
  bool busy_reported_ = false;
  std::chrono::milliseconds processor_time_{0};  // of the slide show's program
  Clock::time_point worked_;
};

void watchdog_loop(App& app) {
  Watchdog watchdog(app);
  while (!app.exiting) {
    progress().enter(Phase::Sleep);
    progress().beat();
    std::this_thread::sleep_for(250ms);
    progress().beat();
    guarded("watchdog", [&] { watchdog.look(); });
  }
}

// Ends the program of the slide show when the watchdog itself hangs, once for each process.
void watchdog_supervisor_loop(App& app) {
  int last_process = 0;
  auto begun = Clock::now();
  while (!app.exiting) {
    std::this_thread::sleep_for(500ms);
    const auto now = Clock::now();
    if (now - std::exchange(begun, now) > 3s) progress().beat();  // the computer slept
    const int64_t heartbeat = progress().heartbeat_ms;
    if (heartbeat == 0) continue;
    const int64_t age = std::max<int64_t>((Progress::now_ms() - heartbeat) / 1000, 0);
    const int process = progress().process;
    EngineWatch& watch = app.engine->watch();
    const uint32_t limit = watch.hang_secs ? watch.hang_secs.load() : hang_limit(app);
    if (process == 0 || process == last_process || age < limit + 8) continue;
    last_process = process;
    const std::string_view phase = phase_names[static_cast<size_t>(progress().phase.load())];
    if (watch.user_file_open || !progress().auto_recover) {
      log_error(target, "{}",
                trf("Watchdog stuck {} s at \"{}\" (auto-recover off or a user file is open - not killing)",
                    "Watchdog kẹt {} s ở \"{}\" (tắt tự khôi phục hoặc đang mở tệp của người dùng - không tắt)", age, phase));
      continue;
    }
    log_error(target, "{}", trf("Watchdog stuck {} s at \"{}\": killing PowerPoint {} to recover",
                                "Watchdog kẹt {} s ở \"{}\": tắt PowerPoint {} để khôi phục", age, phase, process));
    watch.recover_requested = true;
    if (auto ended = kill_process(process); !ended) log_failed_kill(process, ended.error());
  }
}

}  // namespace

Result<> start_watchdog(App& app) {
  start_detached("zuno-watchdog-sup", [&app] { watchdog_supervisor_loop(app); });
  TRY(start_thread("zuno-watchdog", [&app] { watchdog_loop(app); })).detach();
  return {};
}

void add_watchdog_commands(App& app) {
  app.commands.add("ppt_force_restart", Route::Worker, [&app](const CommandArgs&) -> Result<CommandAnswer> {
    log_warn("zuno", "{}", tr("Operator requested a PowerPoint restart", "Operator yêu cầu khởi động lại PowerPoint"));
    app.engine->watch().force_restart = true;
    return Json();
  });
}

}  // namespace zuno
