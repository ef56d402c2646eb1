/*
 * Registers Start, Stop and StartStop functions for recording, streaming and the external output.
 * All of them go through turn, which compares the wish with the published state before it calls
 * the switch.
 */
#include <fmt/format.h>

#include "cast/recording_control.h"
#include "cast/streaming_control.h"
#include "commands/functions.h"
#include "devices/screen_sends.h"

// Recording, streaming and NDI, as with the console's buttons.

namespace zuno {
namespace {

using Switch = Result<Json> (*)(App& app, bool on);

Result<> turn(App& app, bool ShowState::* runs, Switch turn_it, std::optional<bool> wanted) {
  const bool now = app.show_state(Freshness::Published).*runs;
  // Without a wish, the published state is turned round: StartStop ends what runs and starts what
  // doesn't.
  const bool on = wanted.value_or(!now);
  if (on && now) return {};  // but one that is only just starting is stopped, too
  TRY(turn_it(app, on));
  return {};
}

void add_switch(App& app, std::string_view what, bool ShowState::* runs, Switch turn_it) {
  // For "Recording" this makes StartRecording, StopRecording and StartStopRecording; the last has
  // no wish of its own.
  for (auto [begin, wanted] : {std::pair("Start", std::optional(true)), {"Stop", false}, {"StartStop", std::nullopt}}) {
    app.functions.add(fmt::format("{}{}", begin, what), [&app, runs, turn_it, wanted](const FunctionCall&) {
      return turn(app, runs, turn_it, wanted);
    });
  }
}

}  // namespace

void add_recording_functions(App& app) {
  add_switch(app, "Recording", &ShowState::recording, run_cast_record);
  add_switch(app, "Streaming", &ShowState::streaming, run_cast_stream);
  add_switch(app, "External", &ShowState::external, run_cast_ndi);
}

}  // namespace zuno
