#pragma once

#include <string_view>

#include "base/result.h"

namespace zuno {

struct App;

// Adds a network input, a captured screen or window ("desk://") or another screen's Program ("mix:") to the show. An
// address that no receiver can open is refused; without a name the input is called after its address.
Result<> add_stream_cue(App& app, std::string_view address, std::string_view name);

}  // namespace zuno
