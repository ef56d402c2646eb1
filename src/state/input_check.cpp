#include "state/input_check.h"

#include "base/thread.h"

namespace zuno {

// Without a thread to be had the start is logged and the cues stay as they are: the check is not worth the show.
void spawn_input_check(App& app, std::vector<CuePtr> cues) {
  if (!app.input_check) return;
  start_detached("zuno-check", [&app, cues = std::move(cues)]() mutable { app.input_check(std::move(cues)); });
}

}  // namespace zuno
