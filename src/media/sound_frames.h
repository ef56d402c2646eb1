#pragma once

#include <filesystem>

namespace zuno {

// Whether a bare MP3 or AAC file goes over to other channels or another rate on its way, as joined recordings do: the pages'
// player gives up there. A look at each second or two of it finds that, without reading a long file whole. Any thread.
bool changes_on_the_way(const std::filesystem::path& path);

}  // namespace zuno
