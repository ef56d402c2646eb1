#pragma once

#include <string>
#include <vector>

#include "model/cue.h"

namespace zuno {

struct App;

// Has every page of these PDF cues made in the background at the size of every screen. Call it when documents
// enter the show; cues of other kinds are passed over. Reads the files' metadata, draws nothing. Any thread but
// the engine's and the UI's.
void plan_pdf_prerender(App& app, const std::vector<CuePtr>& cues);
// The same for all PDF cues of the show, after the picture size of a screen has changed.
void replan_pdf_prerender(App& app);
// The document has left the show.
void withdraw_pdf_prerender(const std::string& path);

// Tells the console twice a second how far the documents are, when anything has changed. Looks every two seconds whether
// their files have been. Never returns.
void prerender_progress_pump(const App& app);

}  // namespace zuno
