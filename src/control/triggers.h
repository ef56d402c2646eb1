#pragma once

#include "engine/services.h"
#include "state/app.h"

namespace zuno {

// An input's own functions, run when something happens to it: "in" and "out" when it comes on and leaves Program of a
// screen, "pvw" when it comes into Preview, "ovlIn" and "ovlOut" as an overlay of Program, "end" at its video's end.
// Preview counts on the channel that the operator works on, and everywhere for what only passes through to Program:
// there it moves no camera that another screen shows.

// During set-up: hears of what happens from the engine and the overlays.
void start_triggers(App& app, EngineServices& services);

// What happened at one moment, in its order.
struct CueEvent {
  Uuid cue;
  std::string_view event;
  std::optional<ScreenId> window = {};  // of the screen; its functions act there, whatever the operator works on
  // The cue came into Preview only because another took its place on Program: a camera on air must not move for it.
  bool swapped = false;
};
// Runs the triggers of these events, each after its delay. Never waits.
void run_triggers(App& app, std::vector<CueEvent> events);
// Those that still wait belong to a show that is being closed.
void drop_waiting_triggers();

}  // namespace zuno
