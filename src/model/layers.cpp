/*
 * Turns a cue's layer lists into cues of the show, and compares or copies what cues play. Both
 * lists go through resolve_layers, which drops whatever is_eligible_layer_cue refuses.
 * cues_in_picture and cues_with_layer read the raw lists instead, so a layer that would be refused
 * still counts there.
 */
#include "model/layers.h"

#include <algorithm>
#include <ranges>

namespace zuno {

// A cue with layers of either kind is refused, which keeps nesting one level deep and ends
// circles. `layers` refuses it even when set to an empty list.
bool is_eligible_layer_cue(const Cue& cue, const Uuid& owner) {
  return cue.id != owner && !cue.layers && cue.input_layers.empty() && !cue.title &&
         cue.kind != SourceKind::PowerPoint && cue.kind != SourceKind::WebPage;
}

std::vector<ResolvedLayer> resolve_layers(const std::vector<CuePtr>& show_cues, const Cue& owner,
                                          const std::vector<LayerCfg>& layers) {
  std::vector<ResolvedLayer> resolved;
  // The limit counts entries, not usable ones: of twelve layers whose first two are unusable, at
  // most eight come out.
  for (const LayerCfg& layer : layers | std::views::take(max_layers)) {
    // With a doubled identifier the first cue decides, even if it is refused and a later one would
    // do.
    auto cue = std::ranges::find_if(show_cues, [&](const CuePtr& one) { return one->id == layer.cue; });
    if (cue != show_cues.end() && is_eligible_layer_cue(**cue, owner.id)) resolved.push_back({*cue, layer.layout});
  }
  return resolved;
}

std::vector<ResolvedLayer> resolve_multi_layers(const std::vector<CuePtr>& show_cues, const Cue& cue) {
  if (!cue.layers) return {};
  return resolve_layers(show_cues, cue, *cue.layers);
}

std::vector<ResolvedLayer> resolve_input_layers(const std::vector<CuePtr>& show_cues, const Cue& cue) {
  return resolve_layers(show_cues, cue, cue.input_layers);
}

bool same_source(const Cue& a, const Cue& b) {
  return a.kind == b.kind && a.source == b.source && a.list == b.list && same_camera(a.camera, b.camera);
}

void take_source(Cue& cue, const Cue& from) {
  cue.kind = from.kind;
  cue.source = from.source;
  cue.list = from.list;
  cue.camera = from.camera;
}

std::vector<Uuid> cues_in_picture(const Cue& cue) {
  std::vector<Uuid> cues{cue.id};
  for (const LayerCfg& layer : cue.layers.value_or(std::vector<LayerCfg>{})) cues.push_back(layer.cue);
  for (const LayerCfg& layer : cue.input_layers) cues.push_back(layer.cue);
  return cues;
}

std::vector<CuePtr> cues_with_layer(std::vector<CuePtr> show_cues, const Uuid& id) {
  std::erase_if(show_cues, [&](const CuePtr& cue) {
    const std::vector<Uuid> shown = cues_in_picture(*cue);
    // cues_in_picture includes the cue's own id, so the cue itself has to be ruled out first.
    return cue->id == id || std::ranges::find(shown, id) == shown.end();
  });
  return show_cues;
}

// `layers` outranks `input_layers` here. resolve_input_layers does not ask this and resolves the
// list of such a cue all the same.
bool has_input_layers(const Cue& cue) {
  return !cue.input_layers.empty() && !cue.layers && cue.kind != SourceKind::PowerPoint &&
         cue.kind != SourceKind::WebPage;
}

std::optional<InputLayout> clone_input_layout(const Cue& cue) {
  return has_input_layers(cue) ? std::nullopt : cue.layout;
}

}  // namespace zuno
