#pragma once

#include <vector>

#include "engine/services.h"
#include "model/cue.h"

namespace zuno {

struct App;

// Presentations: what the engine asks for to show them, and the threads behind it. PowerPoint files are shown by
// LibreOffice Impress, which a presenter program drives (src/presenter).
void add_slide_services(App& app, EngineServices& services);
void start_slides(App& app);

// Has the presentations among these cues analysed and their slides drawn. Looks at the disk.
void prepare_presentations(App& app, const std::vector<CuePtr>& cues);

}  // namespace zuno
