#include "state/show_state.h"

#include <fmt/format.h>

#include <algorithm>

namespace zuno {

size_t ShowState::number_of(const Uuid& cue) const {
  auto found = std::ranges::find(cues, cue, &Cue::id);
  return found == cues.end() ? 0 : static_cast<size_t>(found - cues.begin()) + 1;
}

std::string build_tally_text(const ShowState& state) {
  std::string tally;
  for (const CuePtr& cue : state.cues) {
    const bool on_air = (state.program && state.program->cue_id == cue->id) ||
                        std::ranges::find(state.overlays, std::optional(cue->id)) != state.overlays.end();
    tally += on_air ? '1' : state.preview && state.preview->cue_id == cue->id ? '2' : '0';
  }
  return tally;
}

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
  all.push_back({"MasterAudio", 0, !state.master_muted});
  for (size_t i = 0; i < state.cues.size(); ++i) all.push_back({"InputAudio", i + 1, !state.cues[i]->muted});
  return all;
}

}  // namespace zuno
