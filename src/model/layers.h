#pragma once

#include <optional>
#include <vector>

#include "model/cue.h"

namespace zuno {

// A cue can show others: a multi-layer view (`layers`) or layers over its own picture (`input_layers`). Both
// lists are checked against the show each time they are used, so that a removed cue, a doubled identifier or a
// circle in a file never gets further than this.
constexpr size_t max_layers = 10;

struct ResolvedLayer {
  CuePtr cue;
  InputLayout layout;
};

// The show's cue with that id, when a layer of `owner` may show it; else null.
CuePtr find_layer_cue(const std::vector<CuePtr>& show_cues, const Uuid& id, const Uuid& owner);

// The usable ones among the first ten layers, the lowest first.
std::vector<ResolvedLayer> resolve_multi_layers(const std::vector<CuePtr>& show_cues, const Cue& cue);
std::vector<ResolvedLayer> resolve_input_layers(const std::vector<CuePtr>& show_cues, const Cue& cue);

// Whether layers lie over the cue's own picture.
bool has_input_layers(const Cue& cue);
// The layout of the whole picture that shows this cue. None when its own picture is one of several layers: its
// layout then belongs to that layer alone.
std::optional<InputLayout> clone_input_layout(const Cue& cue);

}  // namespace zuno
