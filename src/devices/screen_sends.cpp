/*
 * Keeps the running sends (NDI, OMT, DeckLink, SRT) in line with what settings, screens and show
 * ask for. A run lists what is wanted, stops what no longer fits, starts what isn't running and
 * publishes the state. Runs come from a thread of its own, woken by news or by time, and directly
 * from callers; one lock lets them pass one at a time. Sends that could not be started are kept
 * with their reason, for the console and for the next try.
 */
#include "devices/screen_sends.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/cast_settings.h"
#include "cast/cast_state.h"
#include "cast/recording_plan.h"
#include "cast/stream_pipeline.h"
#include "devices/decklink.h"
#include "devices/ndi_library.h"
#include "devices/network_outputs.h"
#include "devices/omt_library.h"
#include "devices/start_send.h"
#include "devices/wanted_sends.h"
#include "output/channel_management.h"
#include "output/channels.h"
#include "state/app.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view log_target = "zuno::out_cast";
constexpr auto first_sync = 4s;  // after the start: the screens' pages are there by then
constexpr auto pause_before_next_try = 10s;  // what could not be started may have been switched on by then

struct FailedSend {
  WantedSend send;
  std::string reason;
};

// Shared by the thread of the sends and all callers. `running` may be held for long, while
// pipelines start and stop; `lock` guards only the two flags at the end, so leaving a note doesn't
// have to wait for a run.
struct Sends {
  std::mutex running;  // one run at a time; guards what follows, up to the next lock
  // By the name of the pipeline: what was started here and not yet taken out by a later run.
  RunningSends started;
  // What the last completed run aimed at, including sends that failed.
  std::vector<WantedSend> last_wanted;
  bool waits_for_clock = false;  // others keep the frame rate or the sound as they are

  // Set by `run_cast_ndi` without the lock of runs, hence atomic.
  std::atomic<bool> program_ndi{false};
  Guarded<std::map<std::string, FailedSend>> failed;

  std::mutex lock;
  std::condition_variable news;
  // `asked` calls for a full run, `show_changed` only for a look at whether other sends are wanted
  // now.
  bool asked = false, show_changed = false;
};
Sends& sends() {
  static auto* all = new Sends;  // threads use it until the process ends
  return *all;
}

// With the lock of runs held.
std::vector<WantedSend> wanted_now(App& app, const CastConfig& config) {
  std::vector<SendingScreen> screens;
  for (const ChannelPtr& channel : list_channels(app)) {
    screens.push_back({channel->window_number, get_output_settings(*channel)});
  }
  std::vector<WantedSend> wanted = list_wanted_sends(config, sends().program_ndi, screens, app.shared->cues(), sends().started);
  for (WantedSend& send : wanted) send.source = keep_to_screen(app, send.source);
  return wanted;
}

// The program's own send is decided by its owner, before the way is looked at. Otherwise SRT and
// NDI have kinds of their own, and OMT and DeckLink share one.
PipelineKind kind_of(const WantedSend& send) {
  if (send.owner == SendOwner::Program) return PipelineKind::Ndi;
  if (send.way == SendWay::Srt) return PipelineKind::ScreenStream;
  return send.way == SendWay::Ndi ? PipelineKind::NdiSend : PipelineKind::ScreenSend;
}

std::string label_of(const WantedSend& send) {
  switch (send.way) {
    case SendWay::Ndi: return send.target;
    case SendWay::Omt: return "OMT: " + send.target;
    case SendWay::Decklink: return "DeckLink: " + send.target + " " + send.mode;
    case SendWay::Srt: return "SRT · " + send.owner_name;
  }
  return {};
}

Result<> start_srt(App& app, const WantedSend& send, const CastConfig& config) {
  StreamStart stream;
  // "stream:abc" gives the id "abc". The pipelines of SRT sends must carry this beginning: it's
  // cut off by its length, without a comparison.
  stream.id = send.pipeline.substr(std::string_view("stream:").size());
  stream.kind = kind_of(send);
  stream.label = label_of(send);
  stream.url = send.target;
  stream.video.source = send.source;
  stream.video.width = send.width;
  stream.video.height = send.height;
  stream.video.fps = 0;  // the engine's
  stream.video.video_kbps = srt_send_kbps(send.width, send.height, config.fps);
  // Comes after all that can't fail, and nothing is started if the source can't be prepared.
  stream.source = TRY(prepare_capture_source(app, send.source, send.width, send.height, Beginning::AtOnce));
  return start_stream_pipeline(*app.cast, config.fps, audio_mode(config), std::move(stream));
}

// Puts together the order for one send and a function that opens its output once the format is
// known. That function holds copies of the name and the mode, so it doesn't depend on `send`. Each
// check that fails returns its reason, which ends up in the list of failed sends.
Result<> start(App& app, const WantedSend& send, const CastConfig& config) {
  if (send.way == SendWay::Srt) return start_srt(app, send, config);
  SendOrder order;
  OpenFrameOutput open;
  Size size{int32_t(send.width), int32_t(send.height)};
  // Without its library or card no hidden screen is made for it either.
  if (send.way == SendWay::Ndi) {
    TRY(ndi_send_api());
    order.thread = "zuno-ndi";
    open = [name = send.target](const FrameFormat& format) { return open_ndi_output(name, format); };
  } else if (send.way == SendWay::Omt) {
    TRY(omt_api());
    order.thread = "zuno-omt";
    open = [name = send.target](const FrameFormat& format) { return open_omt_output(name, format); };
  } else {
    const auto mode = decklink_mode_from_name(send.mode);
    if (!mode) return fail(trf("unknown DeckLink mode {}", "chế độ DeckLink không rõ: {}", send.mode));
    TRY(find_decklink_device(send.target));
    // The card's mode decides the size, whatever the send itself says; the picture is ordered in
    // this size below.
    size = {int32_t(mode->width), int32_t(mode->height)};
    order.thread = "zuno-decklink";
    // The format is ignored, as the mode already fixes size and rate.
    open = [name = send.target, mode = *mode](const FrameFormat&) { return open_decklink_output(name, mode); };
  }
  order.pipeline = send.pipeline;
  order.kind = kind_of(send);
  order.label = label_of(send);
  order.picture = {send.source, uint32_t(size.w), uint32_t(size.h)};
  order.source = TRY(prepare_capture_source(app, order.picture.source, order.picture.width, order.picture.height,
                                            Beginning::AtOnce));
  // Sends of a single input go out without sound.
  order.with_sound = send.owner != SendOwner::Input;
  order.fps = config.fps;
  order.sound = audio_mode(config);
  return start_send(*app.cast, std::move(order), std::move(open));
}

std::string started_text(const WantedSend& send) {
  const std::string& name = send.owner_name;
  if (send.owner == SendOwner::Program) return trf("NDI output on: {}", "Bật đầu ra NDI: {}", send.target);
  if (send.owner == SendOwner::Input) return trf("NDI for input \"{}\" on", "Bật NDI cho input \"{}\"", name);
  switch (send.way) {
    case SendWay::Ndi: return trf("Output {}: NDI \"{}\" on", "Đầu ra {}: bật NDI \"{}\"", name, send.target);
    case SendWay::Omt: return trf("Output {}: OMT \"{}\" on", "Đầu ra {}: bật OMT \"{}\"", name, send.target);
    case SendWay::Decklink:
      return trf("Output {}: DeckLink \"{}\" {} on", "Đầu ra {}: bật DeckLink \"{}\" {}", name, send.target, send.mode);
    case SendWay::Srt: return trf("Output {}: SRT on", "Đầu ra {}: bật SRT", name);
  }
  return {};
}

std::string failed_text(const WantedSend& send, const std::string& reason) {
  if (send.owner == SendOwner::Program) return fmt::format("NDI: {}", reason);
  if (send.owner == SendOwner::Input) return fmt::format("NDI input {}: {}", send.owner_name, reason);
  // Indexed by the value of `SendWay`, so the order here must stay that of the enum.
  constexpr std::string_view ways[] = {"NDI", "OMT", "DeckLink", "SRT"};
  return fmt::format("Output {}: {}: {}", send.owner_name, ways[size_t(send.way)], reason);
}

// All that goes out shares one frame rate and one sound as long as any of it runs, and sends run all day. True when the
// sends have to end together, so that the next ones begin with what the settings say now. While somebody records or
// streams they stay as they are.
bool needs_new_clock(App& app, const CastConfig& config) {
  Sends& all = sends();
  const CastStatus status = app.cast->status();
  // The setting is limited to 10 to 60 before it's compared: 75 counts as 60. Unlimited it could
  // never equal a running 60, and the sends would be ended in each run.
  const bool fits = !status.running ||
                    (status.fps == std::clamp(config.fps, 10u, 60u) && status.sound == audio_mode(config));
  // An output that wasn't started here belongs to somebody else, such as a recording.
  const bool is_held = std::ranges::any_of(status.outputs, [&](const NamedStatus& output) {
    return !all.started.contains(output.id);
  });
  // `exchange` gives the value of the run before, so the warning comes once, when the waiting
  // begins, and not with each further run. Without running sends nobody waits.
  const bool waited = std::exchange(all.waits_for_clock, !fits && is_held && !all.started.empty());
  if (all.waits_for_clock && !waited) {
    log_message(LogLevel::Warn, log_target,
                tr("The new frame rate and sound reach the sends once no recording, no stream and no replay buffer runs",
                   "Tốc độ khung hình và âm thanh mới sẽ áp dụng cho các đầu gửi khi không ghi hình, không phát trực tiếp và bộ đệm replay đã tắt"));
  }
  // With 30 fps running and 60 set, a recording makes this false and the sends wait. Once it has
  // ended, the next run gets true, ends them all and starts them with 60.
  return !fits && !is_held;
}

// With the lock of runs held.
void stop_outdated(App& app, const std::vector<WantedSend>& wanted, const CastConfig& config) {
  Sends& all = sends();
  // Asked in each run, even if nothing is outdated, because it also keeps `waits_for_clock` up to
  // date.
  const bool stop_all = needs_new_clock(app, config);
  std::vector<std::string> names;
  for (auto& [name, send] : all.started) {
    const auto found = std::ranges::find(wanted, name, &WantedSend::pipeline);
    if (found == wanted.end()) log_message(LogLevel::Info, log_target, trf("Output {} off", "Tắt đầu ra {}", name));
    // A pipeline that has died by itself fails here too. It's taken out of the list, and
    // `start_missing` then starts it again in the same run.
    const bool goes_on = !stop_all && found != wanted.end() && can_go_on(send, *found) && app.cast->is_pipeline_alive(name);
    if (goes_on) {
      // Taken over without a restart.
      send.typed = found->typed;
    } else {
      // Only collected here: erasing from the map inside the loop would break the iteration. The
      // pipelines are then stopped together.
      names.push_back(name);
    }
  }
  if (names.empty()) return;
  app.cast->stop_pipelines(names);
  for (const std::string& name : names) all.started.erase(name);
}

// Builds the list of failures anew, so a send that has started by now or is no longer wanted drops
// out of it. When the program is exiting it returns early and leaves the old list.
void start_missing(App& app, const std::vector<WantedSend>& wanted, const CastConfig& config) {
  Sends& all = sends();
  std::map<std::string, FailedSend> failed;
  const auto failed_before = all.failed.copy();
  for (const WantedSend& send : wanted) {
    if (all.started.contains(send.pipeline)) continue;
    if (app.exiting) return;
    if (const auto started = start(app, send, config); !started) {
      const std::string reason = started.error().full();
      const auto before = failed_before.find(send.pipeline);
      // The same failure comes back with each try, every ten seconds or so; it's logged only when
      // it's new or has another reason.
      if (before == failed_before.end() || before->second.reason != reason) {
        log_message(LogLevel::Warn, log_target, failed_text(send, reason));
      }
      failed[send.pipeline] = {send, reason};
      continue;
    }
    if (app.exiting) return app.cast->stop_pipelines({send.pipeline});  // the exit routine may have stopped the others already
    // Entered only after a successful start, so that a failed send is tried again in the next full
    // run.
    all.started[send.pipeline] = send;
    log_message(LogLevel::Info, log_target, started_text(send));
  }
  *all.failed.lock() = std::move(failed);
}

// One run. Stopping comes before starting: a changed send keeps its pipeline's name, and
// `start_missing` skips names that are still in the list.
void bring_in_line(App& app, bool only_when_changed) {
  Sends& all = sends();
  {
    std::lock_guard one_at_a_time(all.running);
    if (app.exiting) return;
    // A copy, so the settings aren't locked while pipelines stop and start.
    const CastConfig config = app.shared->settings.lock()->cast;
    std::vector<WantedSend> wanted = wanted_now(app, config);
    // A send that failed is in `last_wanted` too, so a change in the show that asks for nothing
    // new doesn't try it again.
    if (only_when_changed && wanted == all.last_wanted) return;
    stop_outdated(app, wanted, config);
    start_missing(app, wanted, config);
    all.last_wanted = std::move(wanted);
  }
  // After the lock of runs is released.
  emit_cast_state(app);
}

// The thread "zuno-sends".
void look_after_sends(App& app) {
  Sends& all = sends();
  std::this_thread::sleep_for(first_sync);
  auto last_run = std::chrono::steady_clock::now();
  for (bool only_when_changed = false; !app.exiting;) {
    bring_in_line(app, only_when_changed);
    // Short runs don't count. With a full run at 0 s and a change in the show at 7 s, the next
    // full one is still due at 10 s; otherwise frequent changes could put it off for ever.
    if (!only_when_changed) last_run = std::chrono::steady_clock::now();
    // Read under the lock of runs, which is released before the other one is taken, so the two are
    // not held together.
    const bool follows_clock = [&] {
      std::lock_guard held(all.running);
      return all.waits_for_clock;
    }();
    std::unique_lock held(all.lock);
    // The condition is checked before the first wait, so a note left during the run isn't lost.
    // While sends wait for a new frame rate or sound, the next look comes after one second instead
    // of ten.
    const bool is_news = all.news.wait_until(held, last_run + (follows_clock ? 1s : pause_before_next_try),
                                             [&] { return all.asked || all.show_changed; });
    // News from the show alone makes a short run. A request makes a full one, and so does the end
    // of the time, where `is_news` is false.
    only_when_changed = is_news && !all.asked;
    all.asked = all.show_changed = false;
  }
}

// The flag is set under the lock, so the thread can't miss it between checking its condition and
// falling asleep.
void note(bool Sends::* what) {
  Sends& all = sends();
  {
    std::lock_guard held(all.lock);
    all.*what = true;
  }
  all.news.notify_one();
}

// A send that could not be started has no pipeline: the console shows it all the same.
void add_failed_sends(Json& state) {
  for (const auto& [name, failed] : sends().failed.copy()) {
    Json entry;
    entry["id"] = name;
    entry["kind"] = pipeline_kind_name(kind_of(failed.send));
    entry["name"] = label_of(failed.send);
    entry["state"] = pipeline_state_name(PipelineState::Error);
    entry["error"] = failed.reason;
    // There is no pipeline that could count, but the entry has the fields all the same.
    for (const char* count : {"secs", "kbps", "bytes", "dropped", "connections"}) entry[count] = 0;
    entry["path"] = Json();
    state["outputs"].as_array()->push_back(std::move(entry));
  }
}

void add_libraries(Json& view) {
  // Null stands for "nothing to report", so for OMT it covers a library that is still loading as
  // well as a usable one.
  const auto text_or_null = [](const std::optional<std::string>& text) { return text ? Json(*text) : Json(); };
  view["ndi"] = text_or_null(check_ndi_runtime());
  view["ndiInfo"] = text_or_null(get_ndi_info());
  view["omt"] = text_or_null(check_omt_runtime());
}

}  // namespace

// Runs in full on the caller's thread, and waits if another run is under way.
// `request_output_sync` only leaves a note and returns.
void sync_output_sends(App& app) { bring_in_line(app, false); }

void request_output_sync() { note(&Sends::asked); }

// Switches the program's NDI output and answers with the new state, or with the reason for a
// failure. It can take a while: up to five seconds for the library, then a whole run.
Result<Json> run_cast_ndi(App& app, bool on) {
  Sends& all = sends();
  if (on) wait_for_ndi(5s);  // pressed right after the start
  // Set before the run, which reads it when it lists the wanted sends.
  all.program_ndi = on;
  sync_output_sends(app);
  const auto failed = all.failed.copy();
  if (const auto found = failed.find("ndi"); found != failed.end()) {
    // Switched off again, so later runs don't go on trying, and taken out of the failures, so the
    // console doesn't show it as an output.
    all.program_ndi = false;
    all.failed.lock()->erase("ndi");
    emit_cast_state(app);  // the button is dark again
    return fail(found->second.reason);
  }
  return build_cast_state(app);
}

// `app` is held by reference in the callbacks and in a detached thread, so it must outlive them.
void start_sends(App& app) {
  // A send that failed because its library was still loading gets its next try as soon as the
  // result is known.
  load_ndi_runtime(request_output_sync);
  load_omt_library(request_output_sync);
  add_to_cast_state(add_failed_sends);
  add_to_cast_settings(add_libraries);
  // Stops the pipelines at once, without touching the list of started ones. The next full run
  // finds them dead and takes them out.
  on_screen_leaving([&app](ScreenId screen) { app.cast->stop_pipelines(send_pipelines(screen)); });
  // Only leaves a note here, while a change of the cast settings is carried out before the
  // callback returns.
  on_outputs_changed([](App&) { request_output_sync(); });
  on_cast_settings_changed([&app] { sync_output_sends(app); });
  app.shared->on_show_changed.push_back([] { note(&Sends::show_changed); });
  start_detached("zuno-sends", [&app] { look_after_sends(app); });
}

}  // namespace zuno
