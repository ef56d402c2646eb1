#pragma once

#include <functional>
#include <vector>

#include "model/cue.h"

namespace zuno {

// Calls `visit`, which reads the cue's files, for each cue on another thread, one folder after the other. A drive that has
// gone away may never answer: after two seconds the next folder has its turn, and `late` is called when the slow one is
// through after all. Returns when all have had their turn.
void visit_by_folder(const std::vector<CuePtr>& cues, const std::function<void(const Cue&)>& visit,
                     const std::function<void()>& late = {});

}  // namespace zuno
