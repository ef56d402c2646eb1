/*
 * Gathers what the show is doing right now from the engine's snapshots, the channels' overlays and
 * curtains, the cast outputs and the settings. Out of these come a full ShowState, a list of
 * running things in words, and the set of inputs the audience sees. The three share small helpers,
 * so a picture or an output is judged by the same rule in each. offer_show_state hands them out as
 * callbacks that hold App by reference, so App has to outlive them. Nothing is kept between calls,
 * and the sources are read one after another, so parts of one answer may stem from slightly
 * different moments.
 */
#include "commands/show_state.h"

#include <algorithm>

#include "base/strings.h"
#include "base/text.h"
#include "cast/cast_engine.h"
#include "engine/requests.h"
#include "model/call_source.h"
#include "model/layers.h"
#include "state/running.h"

namespace zuno {
namespace {

std::optional<ShownInput> input_on(const std::optional<BusState>& bus) {
  if (!bus || !bus->cue) return {};
  return ShownInput{bus->cue->id, bus->info.item_index, bus->info.item_count};
}

// Answered asks the engine itself and gives it 1000 ms. Without an answer, the latest snapshot
// serves as it does for other values of freshness, so the caller may still get an older state. The
// result is empty only when that snapshot has no channel with this window.
std::optional<ChannelSnapshot> channel_state(App& app, ScreenId screen, Freshness freshness) {
  if (freshness == Freshness::Answered) {
    if (auto answer = app.engine->query(screen, std::chrono::milliseconds(1000))) return answer;
  }
  // Held until the return, because `found` points into this snapshot and is copied from there.
  const EngineSnapshotPtr latest = app.engine->latest();
  const auto found = std::ranges::find(latest->channels, screen, &ChannelSnapshot::window);
  return found == latest->channels.end() ? std::nullopt : std::optional(*found);
}

// Goes through cues_in_picture instead of taking the bus cue's id alone, so a picture made of
// several inputs counts for each one listed. It adds to `seen` and never clears it, which lets
// callers collect several buses in one set.
void add_inputs_seen(const std::optional<BusState>& bus, std::set<Uuid>& seen) {
  if (!bus || !bus->cue) return;
  for (const Uuid& cue : cues_in_picture(*bus->cue)) seen.insert(cue);
}

void add_inputs_seen(const OverlaySlots& overlays, std::set<Uuid>& seen) {
  for (const auto& item : overlays) {
    if (!item) continue;
    seen.insert(item->cue_id);
    for (const OverlayItem& layer : item->subs) seen.insert(layer.cue_id);
  }
}

// `except` leaves one screen out of both loops, its buses as well as its overlays. Without a value
// it equals no window, so all screens count. Preview is not read here, since the audience doesn't
// see it.
std::set<Uuid> inputs_seen_by_audience(App& app, std::optional<ScreenId> except) {
  std::set<Uuid> seen;
  const EngineSnapshotPtr state = app.engine->latest();  // outlives the loop
  for (const ChannelSnapshot& screen : state->channels) {
    if (screen.window == except) continue;
    add_inputs_seen(screen.program, seen);
    add_inputs_seen(screen.aux, seen);
  }
  for (const ChannelPtr& channel : list_channels(app)) {
    if (channel->window_number != except) add_inputs_seen(get_overlay_slots(*channel, false), seen);
  }
  return seen;
}

// A microphone that the hall hears.
bool plays_on_bus(const AppSettings& settings, const AudioInputCfg& input) {
  // A bus with a blank device name plays nowhere, so an input routed only to such a bus is not
  // heard.
  const auto plays = [](const std::string& device) { return !is_blank(device); };
  if (input.muted) return false;
  if ((input.bus_a && plays(settings.audio_bus_a)) || (input.bus_b && plays(settings.audio_bus_b))) return true;
  // Further buses are lettered by position from C on: entry 0 is C, entry 1 is D, and entry 2
  // counts only if buses_more contains an E.
  for (size_t i = 0; i < settings.audio_bus_more.size(); ++i) {
    if (plays(settings.audio_bus_more[i]) && input.buses_more.find(char('C' + i)) != std::string::npos) return true;
  }
  return false;
}

// A recorder whose disk is full is still there, but it records no more. Beside one that is being stopped a new one may begin.
bool is_at_work(const PipelineStatus& pipeline) { return !pipeline.ended() && !pipeline.end; }

std::vector<std::string> list_what_runs(App& app) {
  std::vector<std::string> running;
  for (const ChannelPtr& channel : list_channels(app)) {
    const std::string screen = get_output_settings(*channel).name;
    const CurtainMode curtain = get_curtain_mode(*channel);
    // The lock lasts for this statement only; the other calls in the loop run without it.
    const bool on_program = !std::holds_alternative<RenderNone>(channel->state.lock()->program_render);
    if (on_program) running.push_back(trf("Program on {}", "Program trên {}", screen));
    if (std::ranges::any_of(get_overlay_slots(*channel, false), [](const auto& slot) { return slot.has_value(); })) {
      running.push_back(trf("an overlay on {}", "lớp phủ trên {}", screen));
    }
    if (curtain == CurtainMode::Still) running.push_back(trf("STILL on {}", "STILL trên {}", screen));
    if (curtain == CurtainMode::Hold) running.push_back(trf("HOLD on {}", "HOLD trên {}", screen));
  }
  // Flags instead of lines pushed in the loop: two recordings at once still give one line.
  bool records = false, streams = false;
  for (const NamedStatus& pipeline : app.cast->status().outputs) {
    if (!is_at_work(pipeline.status)) continue;
    records |= pipeline.status.kind == PipelineKind::Recording;
    streams |= pipeline.status.kind == PipelineKind::Stream;
  }
  if (records) running.emplace_back(tr("a recording", "đang ghi hình"));
  if (streams) running.emplace_back(tr("a stream", "đang phát trực tiếp"));
  if (app.iso_recording_runs && app.iso_recording_runs()) running.emplace_back(tr("the recording of single inputs", "đang ghi từng đầu vào"));
  if (app.playlist_runs && app.playlist_runs()) running.emplace_back(tr("the playlist", "danh sách phát"));
  const AppSettings settings = app.shared->settings.copy();
  for (const AudioInputCfg& input : settings.audio_inputs) {
    if (plays_on_bus(settings, input)) running.push_back(trf("the microphone {}", "micro {}", input.name));
  }
  return running;
}

}  // namespace

// Without a screen, the overlays, curtain, fade and channel index keep their defaults, while
// outputs, cues and master sound are still filled in.
ShowState read_show_state(App& app, const ChannelPtr& screen, Freshness freshness) {
  ShowState state;
  if (screen) state.ch = screen->index;
  if (auto seen = channel_state(app, screen ? screen->window_number : no_screen, freshness)) {
    state.program = input_on(seen->program);
    state.preview = input_on(seen->preview);
    add_inputs_seen(seen->program, state.seen_on_program);
    add_inputs_seen(seen->preview, state.seen_in_preview);
    state.program_playing = seen->program && seen->program->info.playing;
  }
  for (const NamedStatus& pipeline : app.cast->status().outputs) {
    if (!is_at_work(pipeline.status)) continue;
    state.recording |= pipeline.status.kind == PipelineKind::Recording;
    state.streaming |= pipeline.status.kind == PipelineKind::Stream;
    state.external |= pipeline.status.kind == PipelineKind::Ndi;
  }
  state.cues = app.shared->cues();
  {
    // Held to the end of the block, so the master values and the mutes of all guests come from one
    // state of the settings.
    auto settings = app.shared->settings.lock();
    state.master_muted = settings->audio_master_mute;
    state.master_volume = settings->audio_master;
    for (CuePtr& cue : state.cues) {  // a guest is heard through the mixer
      const auto call = parse_call_source(cue->source);
      if (!call) continue;
      // A guest's mixer input is found by id: room "ab12" belongs to the input "call-ab12".
      const auto voice = std::ranges::find(settings->audio_inputs, "call-" + call->room, &AudioInputCfg::id);
      // The cue is shared with others, so a copy is changed and only this answer's list points to
      // it. A guest without a mixer input is reported as muted.
      auto heard = std::make_shared<Cue>(*cue);
      heard->muted = voice == settings->audio_inputs.end() || voice->muted;
      cue = std::move(heard);
    }
  }
  if (screen) {
    const OverlaySlots overlays = get_overlay_slots(*screen, false);
    // Empty slots are kept as empty entries, so the position in the list stays the slot's number:
    // with slots 0 and 2 in use the list reads id, nothing, id.
    for (const auto& item : overlays) state.overlays.push_back(item ? std::optional(item->cue_id) : std::nullopt);
    add_inputs_seen(overlays, state.seen_on_program);
    state.curtain = get_curtain_mode(*screen);
    state.fade_ms = get_output_settings(*screen).fade_ms;
  }
  state.iso_recording = app.iso_recording_runs && app.iso_recording_runs();
  state.playlist_running = app.playlist_runs && app.playlist_runs();
  return state;
}

void offer_show_state(App& app) {
  add_running([&app] { return list_what_runs(app); });
  app.seen_by_audience = [&app](std::optional<ScreenId> except) { return inputs_seen_by_audience(app, except); };
  // The active channel is looked up at each call, not once here, so the answer follows a change of
  // screen.
  app.show_state = [&app](Freshness freshness) {
    return read_show_state(app, get_active_channel(app), freshness);
  };
}

}  // namespace zuno
