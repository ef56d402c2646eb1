#pragma once

#include <string_view>

namespace zuno {

// The files that pages may load: those that the show names or the program made for display. The scope only
// grows; any thread may call these. A path is allowed as a name, whether or not it exists yet; whoever serves
// it gives out regular files only.
void allow_file(std::string_view path);
void allow_folder(std::string_view path, bool recursive);
bool is_file_allowed(std::string_view path);

}  // namespace zuno
