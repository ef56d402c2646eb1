#pragma once

#include "base/json.h"
#include "base/result.h"

namespace zuno {

struct App;

// What screens and inputs send by themselves, besides recordings and streams: by NDI, OMT, SRT and to SDI cards. It runs
// as the settings say, whether anybody presses a button or not.

// Starts what is wanted and doesn't run, begins anew what is wanted otherwise, stops the rest. Waits for devices and
// windows: never on the UI thread.
void sync_output_sends(App& app);
// The same soon, on a thread of its own.
void request_output_sync();

// The console's NDI button: a source of its own for Program, or whatever the settings choose. Answers the cast state.
Result<Json> run_cast_ndi(App& app, bool on);

// The commands; loading the libraries, and the first sends a few seconds after the start.
void add_send_commands(App& app);
void start_sends(App& app);

}  // namespace zuno
