#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <string_view>

#include "base/result.h"

namespace zuno {

constexpr mode_t private_file = 0600;  // for this user only

// Replaces the file at `path` in one step: whoever reads it, and whatever happens to the power, finds the old content or
// the new one whole. A link stays, and the file that it names is replaced. With a backup, what stood there is copied to
// bak_path() just before; an empty file never replaces a backup. On failure the target is as it was; a temporary file
// "<path>.<n>.tmp" may stay.
Result<> write_file_atomic(const std::filesystem::path& path, std::string_view bytes, bool keep_backup,
                           mode_t mode = 0666);

// Returns once what was written to the file is on the disk. For a new file, before it gets the name by which it counts as
// whole, or before the last other copy goes.
Result<> sync_file(const std::filesystem::path& path);

// The path with ".bak" added.
std::filesystem::path bak_path(const std::filesystem::path& path);

// A regular file whole, or its first bytes; anything else (a folder, a pipe) is an error.
Result<std::string> read_file(const std::filesystem::path& path, size_t at_most = SIZE_MAX);

}  // namespace zuno
