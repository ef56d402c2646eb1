#pragma once

#include <functional>

#include "state/app.h"

namespace zuno {

class OutputChannel;

// The one way to change an input of the show, for its editor, keys, scripts and the program itself. `change` works on it
// under the show's lock; one that fails must not have changed anything, and its error is handed on. Then everybody
// follows who shows the input, as a layer too: the engine, Previews, screens, overlays, the console and the autosave, and
// the input check. Comparing tells what has to be opened anew. Program stays as it is until the next TAKE. Answers the
// input as it was. Any thread but the UI thread; may wait for a network input that lies in an overlay.
//
// `mutes`: every screen that plays it takes over its muting, also one whose own was another than the show's.
//
// Not for what moves many times a second (sliders, the texts of titles), nor for replays, whose next clip is taken at once.
Result<CuePtr> change_input(App& app, const Uuid& id, const std::function<Result<>(Cue&)>& change, bool mutes = false);
// The same for whoever has had to change more of the show at the same moment.
void input_changed(App& app, const CuePtr& before, bool mutes = false);

Error cue_not_found();

// Who else wants to know. Called on the thread that made the change. During set-up.
using InputChange = std::function<void(const Cue& before, const Cue& now)>;
void on_input_change(InputChange listener);

// Takes over the layout and the muting of an edited cue that is on Program or in an overlay slot. Without `mutes` Program
// keeps its own muting: each screen has one.
void refresh_output_for_cue(OutputChannel& channel, const Cue& cue, bool mutes = true);

}  // namespace zuno
