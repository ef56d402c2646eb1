#pragma once

#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "model/settings.h"

namespace zuno {

struct App;

// Streams Program to the destinations of the settings. All of these may be called on any thread but the user
// interface's; they answer the cast state.

// Starts every usable destination that does not run yet, or stops all. At the first one that cannot be started it ends
// with its reason; those started before go on, recorded when the settings say so.
Result<Json> run_cast_stream(App& app, bool on);
// One destination, counted from 0, whether it is enabled or not. One that runs begins anew.
Result<Json> run_cast_stream_one(App& app, size_t index, bool on);

bool is_any_stream_running(App& app);

// The destination's address with what SRT wants to know behind it. It may hold a passphrase.
std::string stream_address(const StreamDest& destination, std::string_view passphrase);

}  // namespace zuno
