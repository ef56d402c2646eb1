#pragma once

#include <filesystem>

namespace zuno {

// Of a film or music in any container; 0 without sound, and for what cannot be read. Reads only the header. Any thread.
int count_sound_channels(const std::filesystem::path& path);

}  // namespace zuno
