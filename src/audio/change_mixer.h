#pragma once

#include <functional>

#include "state/app.h"

namespace zuno {

// Whether a change outlives the program: a sound that is only tried out does not.
enum class KeepChange { Saved, UntilRestart };

// The one way to change the mixer, for its panel, keys, scripts and remote controls alike: `change` works on the settings
// under their lock, then they are saved and heard. One that fails must not have changed anything; its error is handed
// on. Any thread; waits for neither the disk nor a device.
Result<> change_mixer(App& app, const std::function<Result<>(AppSettings&)>& change,
                      KeepChange keep = KeepChange::Saved);

// Keys, lights and triggers go by the name: the second input that would be called "Guest" becomes "Guest (2)".
std::string free_input_name(const AppSettings& settings, const std::string& name);

}  // namespace zuno
