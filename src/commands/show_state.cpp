#include "commands/show_state.h"

#include "cast/cast_engine.h"
#include "engine/requests.h"

namespace zuno {
namespace {

std::optional<ShownInput> input_on(const std::optional<BusState>& bus) {
  if (!bus || !bus->cue) return {};
  return ShownInput{bus->cue->id, bus->info.item_index, bus->info.item_count};
}

std::optional<ChannelSnapshot> channel_state(App& app, uint64_t ch, Freshness freshness) {
  if (freshness == Freshness::Answered) {
    if (auto answer = app.engine->query(ch, std::chrono::milliseconds(1000))) return answer;
  }
  const EngineSnapshotPtr latest = app.engine->latest();
  if (ch >= latest->channels.size()) return {};
  return latest->channels[ch];
}

std::set<Uuid> inputs_seen_by_audience(App& app) {
  std::set<Uuid> seen;
  const auto add = [&seen](const std::optional<BusState>& bus) {
    if (!bus || !bus->cue) return;
    seen.insert(bus->cue->id);
    for (const LayerCfg& layer : bus->cue->layers.value_or(std::vector<LayerCfg>{})) seen.insert(layer.cue);
    for (const LayerCfg& layer : bus->cue->input_layers) seen.insert(layer.cue);
  };
  const EngineSnapshotPtr state = app.engine->latest();  // outlives the loop
  for (const ChannelSnapshot& screen : state->channels) {
    add(screen.program);
    add(screen.aux);
  }
  for (const ChannelPtr& channel : list_channels(app)) {
    for (const auto& item : get_overlay_slots(*channel, false)) {
      if (!item) continue;
      seen.insert(item->cue_id);
      for (const OverlayItem& layer : item->subs) seen.insert(layer.cue_id);
    }
  }
  return seen;
}

}  // namespace

ShowState read_show_state(App& app, const ChannelPtr& screen, Freshness freshness) {
  ShowState state;
  if (screen) state.ch = screen->index;
  if (auto seen = channel_state(app, state.ch, freshness)) {
    state.program = input_on(seen->program);
    state.preview = input_on(seen->preview);
    state.program_playing = seen->program && seen->program->info.playing;
  }
  // A recorder whose disk is full is still there, but it records no more.
  for (const NamedStatus& pipeline : app.cast->status().outputs) {
    if (pipeline.status.ended()) continue;
    state.recording |= pipeline.status.kind == PipelineKind::Recording;
    state.streaming |= pipeline.status.kind == PipelineKind::Stream;
    state.external |= pipeline.status.kind == PipelineKind::Ndi;
  }
  {
    auto settings = app.shared->settings.lock();
    state.master_muted = settings->audio_master_mute;
    state.master_volume = settings->audio_master;
  }
  state.cues = app.shared->cues();
  if (screen) {
    for (const auto& item : get_overlay_slots(*screen, false)) {
      state.overlays.push_back(item ? std::optional(item->cue_id) : std::nullopt);
    }
    state.curtain = get_curtain_mode(*screen);
    state.fade_ms = get_output_settings(*screen).fade_ms;
  }
  state.iso_recording = app.iso_recording_runs && app.iso_recording_runs();
  state.playlist_running = app.playlist_runs && app.playlist_runs();
  return state;
}

void offer_show_state(App& app) {
  app.seen_by_audience = [&app] { return inputs_seen_by_audience(app); };
  app.show_state = [&app](Freshness freshness) {
    return read_show_state(app, get_active_channel(app), freshness);
  };
}

}  // namespace zuno
