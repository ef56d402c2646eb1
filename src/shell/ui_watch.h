#pragma once

namespace zuno {

// Writes into the log where the UI thread stands when it has not answered for 3 seconds, and once more after 15. Called
// on the UI thread; nothing is reported before it has answered for the first time, so that a slow start is no hang.
void start_ui_watch();

}  // namespace zuno
