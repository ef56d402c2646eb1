/*
 * Derives tally and lamp states from one picture of the show, without locks or changes to it. Both
 * number inputs by their place in the cue list, from 1. For the tally, the seen sets are first
 * widened by the copies of live inputs.
 */
#include "state/show_state.h"

#include <fmt/format.h>

#include <algorithm>

#include "model/layers.h"
#include "model/live_key.h"

namespace zuno {

size_t ShowState::number_of(const Uuid& cue) const {
  auto found = std::ranges::find(cues, cue, &Cue::id);
  return found == cues.end() ? 0 : static_cast<size_t>(found - cues.begin()) + 1;
}

// Adds to the seen cues those that share source and live key with a seen camera or stream. The
// test uses `seen`, not the growing `all`, so the result does not depend on the order of the cues.
static std::set<Uuid> with_copies_of_cameras(const std::vector<CuePtr>& cues, const std::set<Uuid>& seen) {
  std::set<Uuid> all = seen;
  for (const CuePtr& camera : cues) {
    const bool is_live = camera->kind == SourceKind::Camera || camera->kind == SourceKind::Stream;
    if (!is_live || !seen.contains(camera->id)) continue;
    for (const CuePtr& cue : cues) {
      if (same_source(*cue, *camera) && live_key(*cue) == live_key(*camera)) all.insert(cue->id);
    }
  }
  return all;
}

std::string build_tally_text(const ShowState& state) {
  const std::set<Uuid> on_air = with_copies_of_cameras(state.cues, state.seen_on_program);
  const std::set<Uuid> in_preview = with_copies_of_cameras(state.cues, state.seen_in_preview);
  std::string tally;
  // Program wins over Preview. With three inputs, the first on air and the last in both sets, the
  // text is "101"; with the last only in Preview it is "102".
  for (const CuePtr& cue : state.cues) tally += on_air.contains(cue->id) ? '1' : in_preview.contains(cue->id) ? '2' : '0';
  return tally;
}

// Program, Preview and overlays have an entry only while something is there; the others are always
// listed, on or off. A follower must therefore take a vanished entry as off.
std::vector<Activity> collect_activator_states(const ShowState& state) {
  std::vector<Activity> all;
  if (state.program) all.push_back({"Input", state.program_number(), true});
  if (state.preview) all.push_back({"InputPreview", state.preview_number(), true});
  for (size_t slot = 0; slot < state.overlays.size(); ++slot) {
    if (state.overlays[slot])
      all.push_back({fmt::format("Overlay{}", slot + 1), state.number_of(*state.overlays[slot]), true});
  }
  all.push_back({"FadeToBlack", 0, state.curtain == CurtainMode::Black});
  all.push_back({"Recording", 0, state.recording});
  all.push_back({"Streaming", 0, state.streaming});
  all.push_back({"External", 0, state.external});
  all.push_back({"MultiCorder", 0, state.iso_recording});
  // Audio entries are on when sound passes, the reverse of the muted flags.
  all.push_back({"MasterAudio", 0, !state.master_muted});
  for (size_t i = 0; i < state.cues.size(); ++i) all.push_back({"InputAudio", i + 1, !state.cues[i]->muted});
  return all;
}

}  // namespace zuno
