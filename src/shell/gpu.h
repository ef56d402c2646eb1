#pragma once

#include <filesystem>
#include <string>

#include "base/json.h"
#include "model/settings.h"
#include "state/shared_state.h"

namespace zuno {

// The switches that the browser engine of this run was started with, from the settings at that time; a changed
// graphics setting takes effect at the next start. Set once by main, before any window.
std::string make_browser_arguments(const AppSettings& settings, bool fake_camera);
void set_browser_arguments(std::string arguments);
const std::string& browser_arguments();

// What the console shows about graphics: the settings, what this run uses, and the adapters of the computer.
Json build_gpu_info(SharedState& shared, const std::filesystem::path& adapters = "/sys/class/drm");

}  // namespace zuno
