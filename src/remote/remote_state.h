#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "output/channels.h"
#include "state/app.h"

namespace zuno {

struct RemoteBus {
  Uuid cue_id;
  uint32_t item_index = 1, item_count = 0;
};

// What every remote control sees: the show's inputs, and what the channel that the operator works on shows.
struct RemoteState {
  std::vector<CuePtr> cues;  // an input's number is its place here, from 1
  std::vector<std::optional<Uuid>> overlays;  // by slot
  uint64_t ch = 0;
  std::optional<RemoteBus> program, preview;
  uint32_t fade_ms = 300;
  bool recording = false, streaming = false, external = false, program_playing = false;
  bool master_muted = false, iso_recording = false, playlist_running = false;
  CurtainMode curtain = CurtainMode::None;
  uint8_t master_volume = 100;

  // 0 when it is no input of the show (any more).
  size_t number_of(const Uuid& cue) const;
  size_t program_number() const { return program ? number_of(program->cue_id) : 0; }
  size_t preview_number() const { return preview ? number_of(preview->cue_id) : 0; }
};

// Published: as the engine told last, without waiting; it stays right while the engine is busy. For all who report.
// Answered: after every request sent before. For who has just acted and wants to see it; a busy engine makes it the
// same.
enum class Freshness { Published, Answered };
RemoteState snapshot_remote_state(App& app, Freshness freshness = Freshness::Published);

// One character for each input: "1" on Program or in an overlay, else "2" in Preview, else "0".
std::string build_tally_text(const RemoteState& state);

// The input's name on the way out: names may hold line feeds, and protocols count lines.
std::string shown_name(const Cue& cue);

// What switchers of other makers call this kind of source.
std::string_view input_type(SourceKind kind);

}  // namespace zuno
