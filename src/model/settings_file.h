#pragma once

#include <filesystem>
#include <string_view>

#include "base/result.h"
#include "model/settings.h"

namespace zuno {

AppSettings default_app_settings();
// Every action but TakeNow has keys of its own.
Hotkeys default_hotkeys();
// Gives each action that the map does not name its default keys; one without any key stays so.
void complete_hotkeys(Hotkeys& hotkeys);

// Reads a settings text; one bad value fails the whole. The cast configuration is not migrated yet.
Result<AppSettings> deserialize_app_settings(std::string_view text);
Result<AppSettings> load_settings_file(const std::filesystem::path& path);
// Replaces the file in one step, without a backup copy; only this user may read it.
Result<> write_settings_file(const AppSettings& settings, const std::filesystem::path& path);

}  // namespace zuno
