/*
 * Adds, removes and configures screens while keeping the channel list, the engine's outputs and
 * the numbers stored in the show and the settings in step. match_output_channels() fits the list
 * to given settings at its end only; remove_output_channel() takes out any one screen and then
 * renumbers what refers to those behind it. Both hold count_lock() while the number changes, and
 * finish by setting the active screen and telling the listeners. apply_output_settings() stores
 * new settings under the channel's own lock first, because the steps after it are given just the
 * channel.
 */
#include "output/channel_management.h"

#include <algorithm>
#include <mutex>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "engine/requests.h"
#include "model/source_text.h"
#include "output/arrange.h"
#include "output/geometry.h"
#include "output/monitor_watch.h"
#include "output/output_windows.h"
#include "output/overlays.h"
#include "output/program.h"
#include "output/status.h"
#include "platform/web_window.h"
#include "state/app.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;

// One change of the number of screens at a time: the engine's list and ours agree between changes.
std::mutex& count_lock() {
  static std::mutex& lock = *new std::mutex;
  return lock;
}

// The listener lists are read without a lock, so they must be complete before the first screen
// comes or goes.
std::vector<std::function<void(App&)>>& outputs_listeners() {
  static std::vector<std::function<void(App&)>> listeners;
  return listeners;
}

std::vector<std::function<void(ScreenId)>>& leaving_listeners() {
  static std::vector<std::function<void(ScreenId)>> listeners;
  return listeners;
}

std::vector<std::function<void(uint64_t)>>& removal_listeners() {
  static std::vector<std::function<void(uint64_t)>> listeners;
  return listeners;
}

std::vector<std::function<void(OutputChannel&)>>& active_listeners() {
  static std::vector<std::function<void(OutputChannel&)>> listeners;
  return listeners;
}

// Its windows are still to be closed. Null when it is the only one.
ChannelPtr take_out_channel(App& app, uint64_t ch) {
  // The listeners and the engine are told while `ch` still finds this screen in the list; once it
  // is taken out, the same number may mean another one.
  const size_t count = list_channels(app).size();
  if (count < 2 || ch >= count) return nullptr;
  for (const auto& listener : leaving_listeners()) listener(screen_at(app, ch));
  if (app.engine) {
    auto removed = make_channel<Done>();
    app.engine->send(request::RemoveOutput{std::move(removed.sender), screen_at(app, ch)});
    removed.receiver.receive_for(15s);  // a hung engine does not keep the screen
  }
  return app.outputs->take_out(ch);
}

void close_channel(const ChannelPtr& channel, uint64_t ch) {
  if (!channel) return;
  close_output_windows(channel->window_number);
  close_host_window(channel->host_window);
  // Whoever removes a screen finds it gone; a busy UI thread closes its windows later.
  const auto end = std::chrono::steady_clock::now() + 2s;
  while (has_web_window(window_label("program", *channel)) && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(5ms);
  log_info("zuno", "{}", trf("Removed output {} (Screen {})", "Đã bỏ kênh {} (Màn {})", get_output_settings(*channel).name, ch + 1));
}

// The guests of calls go on seeing their screen, and inputs go on showing theirs.
void keep_screens_of_inputs(ShowFile& show, uint64_t removed) {
  for (CuePtr& cue : show.cues) {
    // Called after the show has dropped the screen, so `outputs.size()` is the number that is
    // left. A changed cue is replaced by a copy, since others may hold the old pointer and read it
    // without the show's lock.
    std::string source = source_after_removal(cue->source, removed, show.outputs.size());
    if (source == cue->source) continue;
    auto changed = std::make_shared<Cue>(*cue);
    changed->source = std::move(source);
    cue = std::move(changed);
  }
}

// What is recorded, sent and watched next time is still the screen that the operator chose for it.
void keep_screens_of_settings(App& app, uint64_t removed) {
  const size_t left = list_channels(app).size();
  {
    auto settings = app.shared->settings.lock();
    const auto keep = [=](std::string& source) { source = source_after_removal(source, removed, left); };
    for (RecorderCfg& recorder : settings->cast.recorders) keep(recorder.source);
    for (StreamDest& stream : settings->cast.streams) keep(stream.source);
    keep(settings->cast.ndi_source);
    for (MultiviewCfg* wall : {&settings->multiview, &settings->multiview2}) {
      // With screen 1 removed, a wall on 1 falls back to 0, one on 3 goes to 2, and one on 0
      // stays.
      if (wall->channel == removed) wall->channel = 0;
      if (wall->channel > removed) --wall->channel;
    }
  }
  app.shared->save_settings();
}

// FULLSCREEN is off for all of them, and the console tells the places of its tiles only when they change.
void begin_like(OutputChannel& first, OutputChannel& added) {
  added.released = first.released.load();
  std::optional<Rect> program_tile, preview_tile;
  {
    // The values are copied out before the other lock is taken, so the locks of the two channels
    // are not held together.
    auto state = first.state.lock();
    program_tile = state->program_tile;
    preview_tile = state->preview_tile;
  }
  auto state = added.state.lock();
  state->program_tile = program_tile;
  state->preview_tile = preview_tile;
}

// The channel enters the list and reaches the engine only once its windows exist. When they cannot
// be made, what there is of them is closed and the list stays as it was.
Result<> create_channel(App& app, uint64_t ch, const OutputSettings& settings) {
  ChannelPtr channel = new_output_channel_state(app, ch, settings);
  if (auto created = create_output_windows_when_ready(channel->window_number); !created) {
    close_output_windows(channel->window_number);
    close_host_window(channel->host_window);
    return created;
  }
  if (const ChannelPtr first = get_channel(app, 0)) begin_like(*first, *channel);
  spawn_extra_windows_thread(*channel, 500ms);
  app.outputs->append(channel);
  if (app.engine) app.engine->send(request::AddOutput{channel});
  arrange_output_windows(*channel);
  log_info("zuno", "{}{}", tr("Added output ", "Đã thêm kênh "), settings.name);
  return {};
}
}  // namespace

ChannelPtr new_output_channel_state(App& app, uint64_t ch, const OutputSettings& settings) {
  // A window number is not a place in the list and is not given twice: with screens 0, 1 and 2,
  // removing 1 moves the last one up a place but leaves its number at 2, and the next one added
  // gets 3.
  static std::atomic<uint64_t> next_number{0};
  auto channel = std::make_shared<OutputChannel>(app, ScreenId{next_number++}, ch, false);
  channel->active = ch == 0;

  // A thread of its own, so that a hung slide show holds up nothing but its own host.
  auto host = create_host_window(fmt::format("Zuno PowerPoint host {}", format_as(channel->window_number) + 1));
  if (host) {
    channel->host_window = host->window;
  } else {
    log_error("zuno::output", "{}{}", tr("Cannot create the PowerPoint host window: ",
                                         "Không tạo được cửa sổ host PowerPoint: "), host.error().full());
  }
  auto monitors = list_monitors();
  {
    auto state = channel->state.lock();
    state->settings = settings;
    state->monitors = std::move(monitors);
  }
  note_lost_monitor(*channel);  // unplugged before the program started
  return channel;
}

ChannelPtr new_virtual_channel_state(App& app, uint32_t width, uint32_t height) {
  static std::atomic<uint64_t> next_number{1000};
  auto channel = std::make_shared<OutputChannel>(app, ScreenId{next_number++}, OutputChannel::no_index, true);
  channel->detached = true;
  auto monitors = list_monitors();
  auto state = channel->state.lock();
  state->settings.name = fmt::format("virtual {}", channel->window_number);
  state->settings.window_x = state->settings.window_y = -24000;  // off every screen
  state->settings.window_w = static_cast<int32_t>(std::clamp(width, 320u, 3840u));
  state->settings.window_h = static_cast<int32_t>(std::clamp(height, 180u, 2160u));
  state->settings.aspect = Aspect::Full;
  state->monitors = std::move(monitors);
  return channel;
}

void apply_output_settings(OutputChannel& channel, const OutputSettings& settings, MonitorChoice choice) {
  // Whether the monitor now named is there is found out at once, not at the watcher's next look.
  std::vector<MonitorInfo> monitors = list_monitors();
  const Rect console = find_console_monitor(monitors).rect;
  bool is_new = false;
  {
    auto state = channel.state.lock();
    // Compared before the new settings overwrite the old. Leave to cover the console was given for
    // one monitor and does not pass to the next.
    is_new = state->settings.monitor != settings.monitor;
    if (is_new) state->over_console = OverConsole::No;
    state->settings = settings;
    state->monitors = std::move(monitors);
  }
  note_lost_monitor(channel);
  // A change of other settings alone, or one made by the program, does not count as the operator
  // choosing this monitor.
  note_console_monitor(channel, console, is_new && choice == MonitorChoice::Operators);
  arrange_output_windows(channel);
  resend_program_render(channel);
  push_overlays(channel);  // hideOverlays may have changed
  emit_output_status(channel);
}

void set_output_released(OutputChannel& channel, bool on) {
  bool allowed = false;
  // Going back on the monitor also lifts a hold over the console. That may be all there is to do:
  // with `released` already false, `changed` stays false and `allowed` alone has the windows
  // arranged again.
  if (!on) {
    auto state = channel.state.lock();
    allowed = state->over_console == OverConsole::Held;
    if (allowed) state->over_console = OverConsole::Allowed;
  }
  const bool changed = channel.released.exchange(on) != on;
  if (changed) {
    emit_released(channel);
    set_page_muted(window_label("overlay", channel), on);
  }
  if (changed || allowed) arrange_output_windows(channel);
}

Result<> match_output_channels(App& app, std::vector<OutputSettings> settings) {
  if (settings.empty()) settings.emplace_back();
  {
    std::lock_guard one_at_a_time(count_lock());
    // Taken from the end, so the screens that stay keep their numbers and no source has to be
    // rewritten.
    for (size_t count; (count = list_channels(app).size()) > settings.size();) {
      close_channel(take_out_channel(app, count - 1), count - 1);
    }
    for (size_t ch; (ch = list_channels(app).size()) < settings.size();) TRY(create_channel(app, ch, settings[ch]));
  }
  // Read anew, and the loop goes by the shorter of the two lists, as the number of screens may
  // have changed since the lock was given back.
  std::vector<ChannelPtr> channels = list_channels(app);
  for (size_t i = 0; i < std::min(channels.size(), settings.size()); ++i) apply_output_settings(*channels[i], settings[i], MonitorChoice::Programs);
  set_active_channel(app, app.active_channel);
  emit_outputs(app);
  outputs_changed(app);
  return {};
}

void keep_places(std::vector<OutputSettings>& opened, const std::vector<OutputSettings>& present,
                 const std::vector<MonitorInfo>& monitors, const std::string& console_monitor) {
  const auto is_connected = [&](const std::string& device) {
    return std::ranges::find(monitors, device, &MonitorInfo::device) != monitors.end();
  };
  std::vector<OutputSettings> places = present;
  places.resize(opened.size());  // a further screen is shown in the console
  // One that was prepared without a projector names no place at all. Then only one where Program can be seen is worth keeping.
  const auto has_place = [](const OutputSettings& screen) { return !screen.monitor.empty() || screen.window_w > 0; };
  const auto is_seen = [&](const OutputSettings& screen) {
    return screen.monitor.empty() ? screen.window_w > 0 : is_connected(screen.monitor);
  };
  // True to begin with when the opened show names at least one place, or when no present screen
  // can be seen and there is nothing to lose. The loop can only turn it to false.
  bool fits = std::ranges::any_of(opened, has_place) || std::ranges::none_of(present, is_seen);
  for (size_t ch = 0; ch < opened.size(); ++ch) {
    const std::string &wanted = opened[ch].monitor, &now = places[ch].monitor;
    if (wanted.empty() || wanted == now) continue;
    // A monitor that is connected fits unless it is the console's. A missing one fits only if the
    // screen's present monitor is missing too, as then no picture leaves a projector.
    fits &= is_connected(wanted) ? wanted != console_monitor : !is_connected(now);
  }
  if (fits) return;
  // Only the place is taken over, for all screens alike; name, aspect and the rest stay as the
  // opened show has them.
  for (size_t ch = 0; ch < opened.size(); ++ch) {
    opened[ch].monitor = places[ch].monitor;
    opened[ch].window_x = places[ch].window_x;
    opened[ch].window_y = places[ch].window_y;
    opened[ch].window_w = places[ch].window_w;
    opened[ch].window_h = places[ch].window_h;
  }
}

Result<> remove_output_channel(App& app, uint64_t ch) {
  static std::atomic<bool> removing{false};
  if (removing.exchange(true)) return fail(tr("Another screen is being removed", "Đang bỏ một màn chiếu khác"));
  // Clears the flag on every way out. It is made only after the flag was won, so a refused call
  // cannot clear it for the one still at work.
  struct Finished {
    ~Finished() { removing = false; }
  } finished;
  std::lock_guard one_at_a_time(count_lock());
  const size_t count = app.shared->show.lock()->outputs.size();
  if (count <= 1) return fail(tr("At least 1 screen is required", "Phải còn ít nhất 1 màn chiếu"));
  if (ch >= count) return fail(tr("no such screen", "không có màn chiếu này"));

  const ChannelPtr removed = take_out_channel(app, ch);
  // Before its windows close, which takes time: whoever looks for a screen meanwhile goes by the new numbers.
  if (auto show = app.shared->show.lock(); ch < show->outputs.size()) {
    // Both steps happen under one hold of the show's lock: otherwise somebody could read the
    // shortened list with sources that still count by the old one.
    show->outputs.erase(show->outputs.begin() + static_cast<std::ptrdiff_t>(ch));
    keep_screens_of_inputs(*show, ch);
  }
  for (const auto& listener : removal_listeners()) listener(ch);
  keep_screens_of_settings(app, ch);
  close_channel(removed, ch);
  uint64_t active = app.active_channel;
  // With 2 active, removing 0 makes it 1. Removing the active screen itself keeps the number,
  // which then means the one after it, or the last one once set_active_channel() has limited it.
  set_active_channel(app, ch < active ? active - 1 : active);
  app.shared->autosave_and_emit_show();
  emit_outputs(app);
  outputs_changed(app);
  return {};
}

void set_active_channel(App& app, uint64_t active_channel) {
  std::vector<ChannelPtr> channels = list_channels(app);
  if (channels.empty()) return;
  active_channel = std::min<uint64_t>(active_channel, channels.size() - 1);
  app.active_channel = active_channel;
  for (const ChannelPtr& channel : channels) {
    const bool active = channel->index == active_channel;
    // Only a screen whose mark changes goes on: from 0 to 2, just these two are told, arranged and
    // reported.
    if (channel->active.exchange(active) == active) continue;
    for (const auto& listener : active_listeners()) listener(*channel);
    arrange_output_windows(*channel);
    emit_output_status(*channel);
  }
}

void on_active_changed(std::function<void(OutputChannel&)> listener) { active_listeners().push_back(std::move(listener)); }

void on_screen_leaving(std::function<void(ScreenId)> listener) { leaving_listeners().push_back(std::move(listener)); }

void on_screen_removed(std::function<void(uint64_t)> listener) { removal_listeners().push_back(std::move(listener)); }

void on_outputs_changed(std::function<void(App&)> listener) { outputs_listeners().push_back(std::move(listener)); }

void outputs_changed(App& app) {
  // The listener is copied into the job, but `app` goes by reference and must outlive it.
  for (const auto& listener : outputs_listeners()) run_blocking([&app, listener] { listener(app); });
}

}  // namespace zuno
