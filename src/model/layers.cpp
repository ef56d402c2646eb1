#include "model/layers.h"

#include <algorithm>

namespace zuno {

static bool can_be_layer(const Cue& cue) {
  return !cue.layers && cue.input_layers.empty() && !cue.title && cue.kind != SourceKind::PowerPoint &&
         cue.kind != SourceKind::Canva;
}

CuePtr find_layer_cue(const std::vector<CuePtr>& show_cues, const Uuid& id, const Uuid& owner) {
  if (id == owner) return nullptr;
  auto found = std::ranges::find_if(show_cues, [&](const CuePtr& cue) { return cue->id == id; });
  return found != show_cues.end() && can_be_layer(**found) ? *found : nullptr;
}

static std::vector<ResolvedLayer> resolve(const std::vector<CuePtr>& show_cues, const std::vector<LayerCfg>& layers,
                                          const Uuid& owner) {
  std::vector<ResolvedLayer> resolved;
  for (size_t i = 0; i < std::min(layers.size(), max_layers); ++i) {
    if (CuePtr cue = find_layer_cue(show_cues, layers[i].cue, owner)) resolved.push_back({cue, layers[i].layout});
  }
  return resolved;
}

std::vector<ResolvedLayer> resolve_multi_layers(const std::vector<CuePtr>& show_cues, const Cue& cue) {
  if (!cue.layers) return {};
  return resolve(show_cues, *cue.layers, cue.id);
}

std::vector<ResolvedLayer> resolve_input_layers(const std::vector<CuePtr>& show_cues, const Cue& cue) {
  return resolve(show_cues, cue.input_layers, cue.id);
}

bool has_input_layers(const Cue& cue) {
  return !cue.input_layers.empty() && !cue.layers && cue.kind != SourceKind::PowerPoint &&
         cue.kind != SourceKind::Canva;
}

std::optional<InputLayout> clone_input_layout(const Cue& cue) {
  return has_input_layers(cue) ? std::nullopt : cue.layout;
}

}  // namespace zuno
