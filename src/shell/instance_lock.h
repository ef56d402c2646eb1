#pragma once

#include <chrono>
#include <filesystem>

#include "base/result.h"

namespace zuno {

// One program per data directory: two would write over each other's show. The lock lasts as long as the process,
// however it ends. A restarted program waits for its predecessor to let go.
Result<> lock_data_directory(const std::filesystem::path& folder, std::chrono::milliseconds wait);

// False when the directory could not be written at the start, which the operator has been told then.
bool is_anything_kept();

}  // namespace zuno
