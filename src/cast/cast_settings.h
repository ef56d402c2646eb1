#pragma once

#include <optional>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "model/settings.h"

namespace zuno {

struct App;

// Everything the console's recording and streaming dialogs need in one answer: the settings without their secrets,
// what may be chosen as a source, and the present state.
Json run_cast_get(App& app);

// Where a service takes its streams; empty for one that has no fixed address.
std::string_view service_address(std::string_view service);

// Stores the settings that the console sends back. An empty key or pass phrase keeps the stored one, unless
// the address leads to another site now; `clear_keys` removes them. What runs already is not touched. Nothing is stored when a secret cannot be sealed.
Result<> store_cast_settings(App& app, CastConfig config, const std::vector<bool>& clear_keys);

}  // namespace zuno
