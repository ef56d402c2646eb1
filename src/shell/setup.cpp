/*
 * Builds the running program in an order where each step finds what it needs. The output channels
 * come first, made from the show's settings, because the engine, the console's placing and the
 * screen windows all go by them. Then come the command tables, which are checked before pages may
 * call them, the engine with the services of the features, the long-running threads and at last
 * the windows. A step that fails with TRY ends the set-up with its error, and main then refuses to
 * start.
 */
#include "shell/setup.h"

#include <algorithm>

#include "audio/audio_mixer.h"
#include "audio/mixer_commands.h"
#include "audio/plugin_commands.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "calls/call_commands.h"
#include "calls/calls.h"
#include "cast/cast_commands.h"
#include "cast/cast_state.h"
#include "commands/commands.h"
#include "commands/functions.h"
#include "commands/input_view.h"
#include "commands/show_state.h"
#include "control/activators.h"
#include "control/midi_control.h"
#include "control/panels.h"
#include "control/playlist.h"
#include "control/ptz_cameras.h"
#include "control/shortcuts.h"
#include "control/triggers.h"
#include "data/data_commands.h"
#include "data/social_commands.h"
#include "data/title_rows.h"
#include "devices/device_commands.h"
#include "devices/screen_sends.h"
#include "engine/start.h"
#include "live/live_inputs.h"
#include "media/input_check.h"
#include "media/media.h"
#include "media/pdf_planning.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/monitor_watch.h"
#include "output/output_windows.h"
#include "output/page_commands.h"
#include "output/placing.h"
#include "output/program.h"
#include "output/walls.h"
#include "platform/clock_settings.h"
#include "platform/monitors.h"
#include "platform/page_bridge.h"
#include "platform/process.h"
#include "platform/web_window.h"
#include "platform/window_tools.h"
#include "remote/osc.h"
#include "remote/remote_servers.h"
#include "remote/tsl.h"
#include "replay/iso_commands.h"
#include "replay/replay_commands.h"
#include "replay/replay_playback.h"
#include "selftest/self_test.h"
#include "selftest/trials.h"
#include "shell/connectivity.h"
#include "shell/dispatch.h"
#include "shell/gpu.h"
#include "shell/language.h"
#include "shell/lifecycle.h"
#include "shell/shell_commands.h"
#include "shell/ui_watch.h"
#include "shell/updater.h"
#include "shell/watchdog.h"
#include "shell/window_events.h"
#include "slides/slides.h"
#include "state/cache_cleaner.h"
#include "state/events.h"
#include "state/input_check.h"
#include "state/startup.h"
#include "titles/ink.h"
#include "titles/title_change.h"
#include "titles/title_commands.h"

namespace zuno {

namespace {

// The page commands of every feature, one line each.
void add_commands(App& app) {
  // Both tables have to be complete at the end of this function: set_up checks app.commands and
  // app.functions right after it and then lets page calls in.
  add_shell_commands(app);
  add_update_commands(app);
  add_output_page_commands(app);
  add_media_commands(app);
  add_cast_commands(app);
  add_send_commands(app);
  add_iso_commands(app);
  add_mixer_commands(app);
  add_plugin_commands(app);
  add_call_commands(app);
  add_operator_commands(app);
  add_watchdog_commands(app);
  add_operator_functions(app);
  offer_show_state(app);
  add_remote_commands(app);
  add_shortcut_commands(app);
  add_controller_commands(app);
  add_activator_commands(app);
  add_ptz_commands(app);
  add_ptz_functions(app);
  add_title_commands(app);
  add_data_commands(app);
  add_playlist_commands(app);
  add_device_commands(app);
  add_replay_commands(app);
}

// What the engine asks of the features, one line each.
EngineServices engine_services(App& app) {
  EngineServices services;
  add_output_services(app, services);
  add_media_services(app, services);
  add_audio_services(app, services);
  add_live_services(app, services);
  add_call_services(services);
  add_slide_services(app, services);
  // Takes the field as the calls above have left it, so it has to stay below them.
  set_live_status_reader(services.live_input_status);
  add_ink_services(app, services);
  services.online = is_online;
  start_triggers(app, services);
  follow_films(services);
  follow_replays(app, services);
  return services;
}

// What runs as long as the program does, one line each, in this order. All commands are there; no window is.
void start_threads(App& app) {
  start_drawing_titles(app);  // before any thread can change the show
  on_clock_set([&app](std::chrono::milliseconds moved) { keep_clocks_running(app, moved); });
  start_detached("zuno-online", connectivity_loop);
  // This thread and the z-order guard below can be switched off by name; the other tasks here
  // start in every run.
  if (!is_background_task_disabled("status")) {
    start_detached("zuno-cast-status", [&app] { run_cast_status_thread(app); });
  }
  start_live_inputs(app);
  start_device_inputs();
  start_sends(app);
  start_calls(app);
  start_slides(app);
  start_media(app);
  if (!is_background_task_disabled("zorder")) start_detached("zuno-zorder", [&app] { zorder_guard_loop(app); });
  // On a thread of its own, like the two servers after it, so that the start does not wait for the
  // network.
  start_detached("zuno-remote", [&app] { restart_remote_servers(app); });
  start_detached("zuno-osc", [&app] { run_osc_server(app); });
  start_detached("zuno-tally-tsl", [&app] { run_tsl_tally(app); });
  start_panels(app);
  start_midi(app);
  start_activators(app);
  start_reading_tables(app);
  start_social_readers(app);
  // The cues are read anew at each call of this function, so folders of cues that were added after
  // the start count as in use too.
  start_cache_cleaner([&app] { return cache_folders_in_use(app.shared->cues()); });
}

void make_outputs(App& app) {
  app.outputs = std::make_shared<OutputChannels>();
  start_placing_windows();
  // A copy, so that the show is not locked while the channels are made from it.
  const std::vector<OutputSettings> outputs = app.shared->show.lock()->outputs;
  for (size_t ch = 0; ch < outputs.size(); ++ch) {
    // Channels are appended in the order of the show's outputs, so that a channel's place in the
    // list matches the index it was made with.
    app.outputs->append(new_output_channel_state(app, ch, outputs[ch]));
  }
}

// Where the operator sits: the primary monitor, or another one when a screen of the show would cover the console there.
std::optional<Rect> monitor_of_operator(App& app) {
  std::vector<MonitorInfo> monitors = list_monitors();
  // Puts the primary monitor in front and leaves the others in their order. With A, B (primary)
  // and C the search goes B, A, C; if an output is set to B, the console goes to A.
  std::ranges::stable_partition(monitors, &MonitorInfo::primary);
  const auto is_free = [&](const MonitorInfo& monitor) {
    return std::ranges::none_of(list_channels(app), [&](const ChannelPtr& channel) {
      return get_output_settings(*channel).monitor == monitor.device;
    });
  };
  const auto free = std::ranges::find_if(monitors, is_free);
  // With a screen of the show on every monitor there is no free one, and the choice of a monitor
  // is left open.
  return free == monitors.end() ? std::nullopt : std::optional(free->rect);
}

Result<> open_console(App& app) {
  WebWindowOptions console;
  // Events for the console, its new title after a change of language and its hiding at the exit
  // all go by this label.
  console.label = "main";
  console.page = "index.html";
  console.title = format_main_window_title();
  console.size = Size{1600, 940};  // when it is not maximized
  console.minimum_size = Size{1200, 640};  // what a 1280 x 720 screen leaves beside a panel
  console.maximized = true;
  // Goes by the outputs' settings and not by their windows, which do not exist yet.
  console.monitor = monitor_of_operator(app);
  TRY(create_web_window(console));
  set_page_muted("main", true);  // it draws pages over Preview, and what our pages play is in the recording
  return {};
}

// The windows of the screens; those that can wait come later, so that the console is there at once.
Result<> open_outputs(App& app, std::chrono::milliseconds extra_windows_after) {
  for (const ChannelPtr& channel : list_channels(app)) {
    // The windows have to exist before they can be arranged. A failure stops the loop, and with it
    // the start, even if earlier channels already have theirs.
    TRY(create_output_windows(channel->window_number));
    arrange_output_windows(*channel);
    spawn_extra_windows_thread(*channel, extra_windows_after);
  }
  // Reached only when the windows of each channel have been created and arranged.
  set_initial_outputs_ready();
  start_monitor_watch(app);
  prepare_input_view(app);
  start_walls(app);
  return {};
}

}  // namespace

Result<> set_up(App& app, const Arguments& arguments) {
  // While it tests itself, its remote control listens to this computer only.
  if (is_self_test(arguments)) setenv("ZUNO_REMOTE_BIND", "127.0.0.1", 0);
  // Comes before the steps below, so that events they emit already have a way to the pages.
  set_event_sink(send_page_event);
  set_web_window_events(make_window_events(app));
  // Before start_engine, which is given the list of these channels.
  make_outputs(app);
  set_up_cast(app);
  set_up_calls(app);
  set_up_audio(app);
  add_commands(app);
  // A table that fails its check ends the start here, before the handler below lets any page call
  // a command.
  TRY(app.commands.check());
  TRY(app.functions.check());
  set_page_call_handler([&app](PageCall call) { dispatch_command(app, std::move(call)); });
  // The window's name is captured by copy, so the inner function stays valid even if it runs after
  // this handler has returned.
  set_page_end_handler([](const std::string& window) { run_for_sender(window, [window] { stop_cameras(window); }); });
  if (!has_compositing_manager()) {
    log_warn("zuno", "{}",
             tr("Overlays and the pen stay hidden: turn compositing on in the desktop's settings, or install and start picom",
                "Lớp phủ và bút vẽ bị ẩn: hãy bật hiệu ứng tổng hợp trong cài đặt màn hình nền, hoặc cài và chạy picom"));
  }

  // The services are gathered before the engine starts, so it has them from its first moment.
  TRY(start_engine(app, engine_services(app), list_channels(app)));
  TRY(start_watchdog(app));
  start_ui_watch();
  start_threads(app);
  start_updater(app, arguments);
  // Before the screens, so that the operator has the console while they open.
  TRY(open_console(app));
  using std::chrono::milliseconds;
  // The self-test lets the extra windows come after half a second instead of two seconds.
  TRY(open_outputs(app, is_self_test(arguments) ? milliseconds(500) : milliseconds(2000)));

  const std::vector<CuePtr> cues = app.shared->cues();
  spawn_input_check(app, cues);
  // The thread has its own copy of the list, since planning may go on after set_up has returned.
  // Cues added later are not in it.
  start_detached("zuno-prerender-plan", [&app, cues] {
    plan_pdf_prerender(app, cues);
    prepare_presentations(app, cues);
  });
  on_termination([&app] { exit_app(app, 0); });  // only now is everything there that an orderly end needs
  // The tests choose the exit code themselves. One other than 0 gets through exit_app even when an
  // exit has already begun, so a failure is not lost behind an ordinary end.
  start_self_tests(app, arguments, [&app](int code) { exit_app(app, code); });
  start_trials(arguments, browser_arguments());
  return {};
}

}  // namespace zuno
