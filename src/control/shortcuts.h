#pragma once

#include <string>
#include <vector>

#include "state/app.h"

namespace zuno {

// Runs every function that the show has bound to a key, in their order; what fails is logged. The door for everything
// that has keys: the keyboard ("Ctrl+KeyF"), gamepads ("pad:1"), panels ("sd:1", "xk:1") and MIDI ("midi:note:0:60").
// Any thread but the UI thread.
void run_shortcuts_for_key(App& app, std::string_view key);

// Store the show's shortcuts and scripts; those without a key, a function or a name are left out.
// Keys and triggers go on finding a script that gets another name.
void set_shortcuts(App& app, std::vector<Shortcut> shortcuts);
void set_scripts(App& app, std::vector<Script> scripts);

// Enters `shortcut_run`, `shortcuts_set` and `scripts_set`.
void add_shortcut_commands(App& app);

}  // namespace zuno
