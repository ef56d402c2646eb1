#pragma once

#include <functional>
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
// Features enter what their dialogs need. During set-up; called on any thread, and must not wait.
void add_to_cast_settings(std::function<void(Json& view)> add);
// Called after the console has changed the settings, before it gets its answer; may wait. Given during set-up.
void on_cast_settings_changed(std::function<void()> listener);
void cast_settings_changed();

// Where a service takes its streams; empty for one that has no fixed address.
std::string_view service_address(std::string_view service);

// Stores the settings that the console sends back. An empty key or pass phrase keeps the stored one, unless
// the address leads to another site now; `clear_keys` removes them. What runs already is not touched. Nothing is stored when a secret cannot be sealed.
Result<> store_cast_settings(App& app, CastConfig config, const std::vector<bool>& clear_keys);

}  // namespace zuno
