/*
 * Collects one RemoteState from the engine, the cast outputs, the settings and the active channel,
 * so that the reports need not ask each of them. The order of cues is what the rest hangs on:
 * number_of counts in it from 1, and build_tally_text writes its characters in it. The name and
 * type helpers turn a cue's fields into text for line-based protocols.
 */
#include "remote/remote_state.h"

#include <algorithm>

#include "base/strings.h"
#include "cast/cast_engine.h"
#include "engine/requests.h"

namespace zuno {
namespace {

// None for a bus without a cue, so a RemoteBus always names one.
std::optional<RemoteBus> bus_of(const std::optional<BusState>& bus) {
  if (!bus || !bus->cue) return {};
  return RemoteBus{bus->cue->id, bus->info.item_index, bus->info.item_count};
}

std::optional<ChannelSnapshot> channel_state(App& app, uint64_t ch, Freshness freshness) {
  if (freshness == Freshness::Answered) {
    // Waits up to 1 s; without an answer the published snapshot below has to do.
    if (auto answer = app.engine->query(ch, std::chrono::milliseconds(1000))) return answer;
  }
  const EngineSnapshotPtr latest = app.engine->latest();
  if (ch >= latest->channels.size()) return {};
  return latest->channels[ch];
}

}  // namespace

size_t RemoteState::number_of(const Uuid& cue) const {
  auto found = std::ranges::find(cues, cue, &Cue::id);
  return found == cues.end() ? 0 : static_cast<size_t>(found - cues.begin()) + 1;
}

RemoteState snapshot_remote_state(App& app, Freshness freshness) {
  RemoteState state;
  const std::vector<ChannelPtr> channels = list_channels(app);
  // The active channel may lie past the list: of 2 channels, active_channel 5 gives ch 1. Without
  // channels ch stays 0 and must not be used as an index.
  if (!channels.empty()) state.ch = std::min<uint64_t>(app.active_channel, channels.size() - 1);
  if (auto seen = channel_state(app, state.ch, freshness)) {
    state.program = bus_of(seen->program);
    state.preview = bus_of(seen->preview);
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
    // The block gives the settings lock back before the cues and channels are read.
    auto settings = app.shared->settings.lock();
    state.master_muted = settings->audio_master_mute;
    state.master_volume = settings->audio_master;
  }
  state.cues = app.shared->cues();
  if (!channels.empty()) {
    OutputChannel& channel = *channels[state.ch];
    for (const auto& item : get_overlay_slots(channel, false)) {
      // An empty slot keeps its place, so index 0 stays the first overlay.
      state.overlays.push_back(item ? std::optional(item->cue_id) : std::nullopt);
    }
    state.curtain = get_curtain_mode(channel);
    state.fade_ms = get_output_settings(channel).fade_ms;
  }
  state.iso_recording = app.iso_recording_runs && app.iso_recording_runs();
  state.playlist_running = app.playlist_runs && app.playlist_runs();
  return state;
}

std::string build_tally_text(const RemoteState& state) {
  std::string tally;
  for (const CuePtr& cue : state.cues) {
    const bool on_air = (state.program && state.program->cue_id == cue->id) ||
                        std::ranges::find(state.overlays, std::optional(cue->id)) != state.overlays.end();
    // Program and overlays win over Preview: of cues A, B, C, with A on both buses and C in an
    // overlay, the text is "101".
    tally += on_air ? '1' : state.preview && state.preview->cue_id == cue->id ? '2' : '0';
  }
  return tally;
}

std::string shown_name(const Cue& cue) {
  std::string name = valid_utf8(cue.display_name);
  for (char& each : name) {
    if (static_cast<unsigned char>(each) < ' ' || each == '\x7f') each = ' ';
  }
  return name;
}

std::string_view input_type(SourceKind kind) {
  switch (kind) {
    case SourceKind::Image: return "Image";
    case SourceKind::Pdf: return "Photos";
    case SourceKind::PowerPoint: return "PowerPoint";
    case SourceKind::Canva: return "Browser";
    case SourceKind::Video: return "Video";
    case SourceKind::Camera: return "Capture";
    case SourceKind::Stream: return "NDI";
  }
  return "";
}

}  // namespace zuno
