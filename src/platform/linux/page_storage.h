#pragma once

#include <filesystem>

namespace zuno::web {

// Web pages keep what they store in this folder: 500 MB in all, whatever the disk has. A page from anyone must not take the
// place of a recording. Call it once, before the browser engine starts.
void limit_page_storage(const std::filesystem::path& folder);

}  // namespace zuno::web
