#pragma once

namespace zuno::web {

// File dialogs and questions look like the console that they open over, and speak its language: the toolkit has no
// Vietnamese for them. The words are read whenever a dialog is made, so a change of the language needs no restart. Once,
// after the application exists.
void dress_dialogs();

}  // namespace zuno::web
