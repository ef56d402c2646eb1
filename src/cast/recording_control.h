#pragma once

#include "base/json.h"
#include "base/result.h"

namespace zuno {

struct App;

// Starts every enabled recorder that is not at work, or stops all. Answers the cast state. Any thread but the user
// interface's: it waits for windows and files.
Result<Json> run_cast_record(App& app, bool on);

}  // namespace zuno
