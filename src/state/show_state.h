#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "model/cue.h"
#include "model/render.h"

namespace zuno {

struct ShownInput {
  Uuid cue_id;
  uint32_t item_index = 1, item_count = 0;
};

// The show as everybody sees it who reports or lights something: remote controls, tally, lamps, key pictures. One
// picture of one moment; App::show_state takes it for the screen that the operator works on.
struct ShowState {
  std::vector<CuePtr> cues;  // an input's number is its place here, from 1
  std::vector<std::optional<Uuid>> overlays;  // of Program, by slot
  uint64_t ch = 0;
  std::optional<ShownInput> program, preview;
  std::set<Uuid> seen_on_program, seen_in_preview;  // with the layers, on Program with the overlays, too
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

// One character for each input: "1" when it is seen on Program, else "2" in Preview, else "0". A camera is seen when one of
// its virtual copies is, and they with it.
std::string build_tally_text(const ShowState& state);

// What lamps and keys of a control surface follow.
struct Activity {
  std::string name;
  size_t input = 0;  // 0: it concerns no input
  bool on = false;
  bool operator==(const Activity&) const = default;
};
std::vector<Activity> collect_activator_states(const ShowState& state);

}  // namespace zuno
