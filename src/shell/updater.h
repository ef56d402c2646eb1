#pragma once

#include <string>

#include "shell/arguments.h"
#include "state/app.h"

namespace zuno {

// New versions: the operator hears of one, wants it, and gets it when nothing is on air and nothing runs.

void add_update_commands(App& app);
// Looks for one soon after the start and every six hours. Not while the program tests itself.
void start_updater(App& app, const Arguments& arguments);

// The successor of a version that could not start has got the place back: "--update-failed" names that version and
// "--update-error" the reason, empty after a crash. Called by the version that fails, before its console is open: true, and it has to end.
bool hand_back_to_previous_version(const std::string& why);

}  // namespace zuno
