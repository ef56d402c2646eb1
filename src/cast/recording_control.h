#pragma once

#include <string>

#include "base/json.h"
#include "base/result.h"

namespace zuno {

struct App;

// Starts every enabled recorder that is not at work, or stops all; that is an error when a file could not be finished.
// Answers the cast state. Any thread but the user interface's: it waits for windows and files.
Result<Json> run_cast_record(App& app, bool on);

// The recording that goes with a stream: started while a stream runs, unless one is at work already.
// Only such a one is stopped.
void start_recording_with_stream(App& app);
void stop_recording_with_stream(App& app);
bool is_recording_with_stream();

// Why a recorder could not be started; empty once recording was started or stopped again, or its settings were changed.
std::string recording_refusal();
void forget_recording_refusal();

}  // namespace zuno
