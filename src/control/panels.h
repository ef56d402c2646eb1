#pragma once

#include <string>
#include <vector>

#include "control/panel.h"
#include "state/app.h"

namespace zuno {

// Stream Deck and X-keys panels. What is plugged in works within two seconds, also in the middle of a show: its keys run
// the show's shortcuts.

// Enters `controllers_list` and what belongs to it.
void add_controller_commands(App& app);
// Starts the threads; once, when all commands are there.
void start_panels(App& app);

// Those that are open, in the order in which they came.
std::vector<std::shared_ptr<Panel>> open_panels();

// Their names for the operator. One that cannot be opened is among them, with the reason.
std::vector<std::string> list_controllers();

}  // namespace zuno
