#pragma once

namespace zuno::web {

// The toolkit has no Vietnamese for its own file dialog and questions; this gives it the words. They are read whenever
// a dialog is made, so a change of the language needs no restart. UI thread, once, after the application exists.
void install_dialog_words();

}  // namespace zuno::web
