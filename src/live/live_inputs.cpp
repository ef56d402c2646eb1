#include "live/live_inputs.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "live/desktop_capture.h"
#include "live/mix_input.h"
#include "model/live_key.h"
#include "model/source_text.h"
#include "network/live_input.h"
#include "network/live_server.h"
#include "output/channel_management.h"
#include "output/channels.h"
#include "output/overlays.h"
#include "state/app.h"
#include "state/input_check.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
constexpr std::string_view log_target = "zuno::live_inputs";
// An input may be shown without standing in the show; so long until it is on a screen.
constexpr auto time_to_show = 10s;
constexpr auto try_again_after = 5s;

struct RunningInput {
  std::string source;  // changed with the registry's lock held
  LiveChannelPtr channel;
  std::optional<LiveInput> input;  // none while it is being opened
  std::shared_ptr<MixInput> mix;       // changed with the registry's lock held
  std::optional<Error> failure;
  bool opened = false;
  bool was_in_show = false;
  Clock::time_point asked_for = Clock::now();
};
using RunningInputPtr = std::shared_ptr<RunningInput>;

// The lock is never held while a receiver is opened or ended: the engine asks here.
struct Registry {
  std::mutex lock;
  std::condition_variable opened;
  std::map<std::string, RunningInputPtr> receivers;
  std::map<std::string, std::weak_ptr<const void>> kept;  // what is recorded stays
};
Registry& registry() {
  static auto* all = new Registry;  // threads use it until the process ends
  return *all;
}

// Its readers first, so that pages begin anew at once when another receiver follows.
void end(const RunningInputPtr& receiver) {
  remove_live_channel(receiver->channel);
  std::shared_ptr<MixInput> mix;
  {
    std::lock_guard held(registry().lock);
    mix = std::move(receiver->mix);
  }
  mix.reset();
  receiver->input.reset();
}

Result<> open(App& app, RunningInput& receiver, const std::string& source) {
  if (source.starts_with("mix:")) {
    auto mix = std::make_shared<MixInput>(app, source, receiver.channel);
    TRY(mix->open());
    std::lock_guard held(registry().lock);
    receiver.mix = std::move(mix);
  } else {
    receiver.input = TRY(open_live_input(receiver.channel, source));
  }
  return {};
}

// Another caller opens it.
Result<> wait_until_open(const RunningInputPtr& receiver) {
  Registry& all = registry();
  std::unique_lock held(all.lock);
  all.opened.wait(held, [&] { return receiver->opened; });
  if (receiver->failure) return std::unexpected(*receiver->failure);
  return {};
}

// Where the pages' addresses of live pictures stand: whatever a screen shows.
std::string shown_on_screens(App& app) {
  std::string all;
  for (const ChannelPtr& channel : list_all_channels(app)) {
    RenderSpec program, preview;
    OverlaySlots overlays[2];
    {
      auto state = channel->state.lock();
      program = state->program_render;
      preview = state->preview_render;
      overlays[0] = state->program_overlays;
      overlays[1] = state->preview_overlays;
    }
    all += record_to_text(program) + record_to_text(preview);
    for (const OverlaySlots& slots : overlays) {
      for (const auto& item : slots) {
        if (item) all += record_to_text(*item);
      }
    }
  }
  return all;
}

void end_unused_receivers(App& app, const std::vector<CuePtr>& streams) {
  const std::string shown = shown_on_screens(app);
  std::vector<RunningInputPtr> unused;
  {
    Registry& all = registry();
    std::lock_guard held(all.lock);
    std::erase_if(all.kept, [](const auto& entry) { return entry.second.expired(); });
    std::erase_if(all.receivers, [&](auto& entry) {
      const auto& [key, receiver] = entry;
      const bool in_show = std::ranges::any_of(
          streams, [&](const CuePtr& cue) { return live_key(*cue) == key && cue->source == receiver->source; });
      receiver->was_in_show |= in_show;
      const bool fresh = !receiver->was_in_show && Clock::now() - receiver->asked_for < time_to_show;
      if (in_show || fresh || !receiver->opened || all.kept.contains(key) || shown.contains("/live/" + key)) return false;
      // At once: they end one after the other, and an input that comes back meanwhile must not get a channel that closes.
      remove_live_channel(receiver->channel);
      unused.push_back(receiver);
      return true;
    });
  }
  for (const RunningInputPtr& receiver : unused) end(receiver);
}

// A sender may knock at any time, and whoever takes its input expects a picture: so they listen whether or not anybody looks.
void start_missing_receivers(App& app, const std::vector<CuePtr>& streams) {
  std::map<std::string, CuePtr> missing;
  {
    Registry& all = registry();
    std::lock_guard held(all.lock);
    for (const CuePtr& cue : streams) {
      const auto found = all.receivers.find(live_key(*cue));
      // Whoever has its port at the moment may let go of it.
      const bool is_due = found == all.receivers.end() ||
                          (found->second->failure && Clock::now() - found->second->asked_for > try_again_after);
      if (is_due && !is_of_this_machine(*cue)) missing.emplace(live_key(*cue), cue);
    }
  }
  for (const auto& [key, cue] : missing) {
    start_detached("zuno-live-open", [&app, cue] { (void)start_live_input(app, *cue); });  // a failure is its status
  }
}

// Each with what its input says now.
std::vector<std::pair<std::shared_ptr<MixInput>, std::string>> list_mixes() {
  std::vector<std::pair<std::shared_ptr<MixInput>, std::string>> mixes;
  Registry& all = registry();
  std::lock_guard held(all.lock);
  for (const auto& [key, receiver] : all.receivers) {
    if (receiver->mix) mixes.emplace_back(receiver->mix, receiver->source);
  }
  return mixes;
}

void live_inputs_thread(App& app) {
  using Said = std::pair<std::string, bool>;  // and whether data comes: both make up the input's health
  std::map<Uuid, Said> reported;
  for (;;) {
    std::this_thread::sleep_for(2s);
    if (app.exiting) return;
    guarded("live inputs", [&] {
      std::vector<CuePtr> streams = app.shared->cues();
      std::erase_if(streams, [](const CuePtr& cue) { return cue->kind != SourceKind::Stream; });
      end_unused_receivers(app, streams);
      start_missing_receivers(app, streams);
      for (const auto& [mix, source] : list_mixes()) mix->look_for_screen(source);
      std::map<Uuid, Said> all;
      std::vector<CuePtr> changed;
      for (const CuePtr& cue : streams) {
        const LiveInputStatus status = get_live_input_status(live_key(*cue));
        const Said& said = all[cue->id] = {status.text, status.receiving};
        const auto before = reported.find(cue->id);
        if (before == reported.end() || before->second != said) changed.push_back(cue);
      }
      reported = std::move(all);
      if (!changed.empty()) spawn_input_check(app, std::move(changed));
    });
  }
}

}  // namespace

Result<std::string> start_live_input(App& app, const Cue& cue) {
  const std::string key = live_key(cue);
  Registry& all = registry();
  RunningInputPtr receiver, replaced;
  // A copy that was made before a screen was removed names another one now.
  const CuePtr in_show = app.shared->find_cue(cue.id);
  const std::string source = in_show ? in_show->source : cue.source;
  bool mine = false;
  {
    std::lock_guard held(all.lock);
    RunningInputPtr& place = all.receivers[key];
    if (place && (place->source != source || place->failure)) replaced = std::exchange(place, nullptr);
    if (!place) {
      place = std::make_shared<RunningInput>();
      place->source = source;
      place->was_in_show = in_show != nullptr;
      mine = true;
    }
    place->asked_for = Clock::now();
    receiver = place;
  }
  if (!mine) {
    TRY(wait_until_open(receiver));
    return live_address(key);
  }
  // One that could not be opened has nothing to end, and its words stand until there are others.
  if (replaced && wait_until_open(replaced)) end(replaced);
  receiver->channel = get_live_channel(key);
  const Result<> opened = open(app, *receiver, source);
  if (!opened) receiver->channel->set_live_status(opened.error().full());
  {
    std::lock_guard held(all.lock);
    receiver->opened = true;
    if (!opened) receiver->failure = opened.error();
  }
  all.opened.notify_all();
  TRY(opened);
  return live_address(key);
}

LiveInputUse keep_live_input(const std::string& key) {
  Registry& all = registry();
  std::lock_guard held(all.lock);
  std::weak_ptr<const void>& place = all.kept[key];
  LiveInputUse use = place.lock();
  if (!use) place = use = std::make_shared<const int>(0);
  return use;
}

LiveInputStatus get_live_input_status(const std::string& key) {
  const LiveChannelPtr channel = find_live_channel(key);
  if (!channel) return {};
  LiveStatus status = channel->get_live_status();
  return {std::move(status.text), status.active};
}

void add_live_services(App& app, EngineServices& services) {
  services.start_live_input = [&app](const Cue& cue) { return start_live_input(app, cue); };
  services.live_input_status = get_live_input_status;
  set_live_input_starter(services.start_live_input);
}

void start_live_inputs(App& app) {
  add_live_input_scheme("desk://", [&app](const LiveChannelPtr& channel, const std::string& address) {
    return open_desktop_input(app, channel, address);
  });
  on_screen_leaving([](ScreenId screen) {
    for (const auto& [mix, source] : list_mixes()) mix->let_go_of(screen);
  });
  // They follow their screens by themselves.
  on_screen_removed([&app](uint64_t removed) {
    const size_t left = list_channels(app).size();
    Registry& all = registry();
    std::lock_guard held(all.lock);
    for (const auto& [key, receiver] : all.receivers) receiver->source = source_after_removal(receiver->source, removed, left);
  });
  start_detached("zuno-live-inputs", [&app] { live_inputs_thread(app); });
}

}  // namespace zuno
