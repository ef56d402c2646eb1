#pragma once

#include <optional>
#include <vector>

#include "model/cue.h"

namespace zuno {

// A cue can show others: a multi-layer view (`layers`) or layers over its own picture (`input_layers`). Both
// lists are checked against the show each time they are used, so that a removed cue, a doubled identifier or a
// circle in a file never gets further than this.
constexpr size_t max_layers = 10;

// A layer's cue as it stands in the show now, and where the layer draws it.
struct ResolvedLayer {
  CuePtr cue;
  InputLayout layout;
};

// Whether a layer of the cue `owner` may show this one.
bool is_eligible_layer_cue(const Cue& cue, const Uuid& owner);

// The usable ones among the first ten layers, the lowest first. `show_cues` are those of the show now.
std::vector<ResolvedLayer> resolve_layers(const std::vector<CuePtr>& show_cues, const Cue& owner,
                                          const std::vector<LayerCfg>& layers);
std::vector<ResolvedLayer> resolve_multi_layers(const std::vector<CuePtr>& show_cues, const Cue& cue);
std::vector<ResolvedLayer> resolve_input_layers(const std::vector<CuePtr>& show_cues, const Cue& cue);

// Whether both play the same thing, whatever it looks and sounds like: an open source serves either.
bool same_source(const Cue& a, const Cue& b);
// Makes `cue` play what `from` plays, and leaves how it looks and sounds.
void take_source(Cue& cue, const Cue& from);

// The cue and those that it shows as layers.
std::vector<Uuid> cues_in_picture(const Cue& cue);

// Those of the show's cues that have this one as a layer; not itself.
std::vector<CuePtr> cues_with_layer(std::vector<CuePtr> show_cues, const Uuid& id);

// Whether layers lie over the cue's own picture.
bool has_input_layers(const Cue& cue);
// The layout of the whole picture that shows this cue. None when its own picture is one of several layers: its
// layout then belongs to that layer alone.
std::optional<InputLayout> clone_input_layout(const Cue& cue);

}  // namespace zuno
