#pragma once

#include <filesystem>

namespace zuno {

// Shows an existing folder in the desktop's file manager. Anything else (a file, an address) is not opened, so that
// no text from a settings file can start a program. Never waits.
void open_folder(const std::filesystem::path& folder);

}  // namespace zuno
