#pragma once

#include <filesystem>
#include <string_view>

#include "base/file_descriptor.h"
#include "base/result.h"

namespace zuno {

// The folder with everything that Zuno keeps between runs: settings, the autosaved show, logs, caches. It is
// ZUNO_DATA_DIR when that is set (asked anew at every call), else "Zuno" in the user's local data folder; both
// are made when missing. Any thread may call these. Failures to make a folder show when a file is opened in it.
std::filesystem::path data_dir();
std::filesystem::path data_subdir(std::string_view name);

// One browser profile for all windows of an instance.
std::filesystem::path webview_data_dir();

// The log of one day ("20240305"), for appending.
Result<FileDescriptor> open_log_file(std::string_view stamp);

// $LOCALAPPDATA, else $XDG_DATA_HOME, else ~/.local/share.
std::filesystem::path local_app_data();

}  // namespace zuno
