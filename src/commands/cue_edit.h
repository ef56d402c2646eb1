#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "output/change_input.h"

namespace zuno {

// Edits of the show's inputs that the console, the remote controls and scripts share. Any thread but the UI
// thread: some of these ask the engine and wait for its answer.

// Adds the cues at the end of the show, saves and announces it, and starts the input check.
void append_cues(App& app, std::vector<CuePtr> cues);

// Takes over from `edit` what an editor may change (never the kind, the files, the volume or the layers), and repairs
// values out of range (output/change_input.h).
Result<> replace_cue(App& app, const Cue& edit);
// The same for one who changes a part of it: two who do so at once both succeed. `change` runs under the show's
// lock. `mutes`: see there.
Result<> change_cue(App& app, const Uuid& id, const std::function<void(Cue&)>& change, bool mutes = false);

// Whether this one can be a layer has changed: those that have it as one say so in the list.
void recheck_cues_with_layer(App& app, const Uuid& id);

// Makes or changes a multi view of the layers that can be shown in one; answers its identifier. With `proxy`,
// videos drawn at half size or smaller get 1080p playback copies.
Result<Uuid> save_multi_view_cue(App& app, std::optional<Uuid> id, std::string_view name,
                                 const std::vector<LayerCfg>& layers, bool proxy);

}  // namespace zuno
