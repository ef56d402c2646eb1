#pragma once

#include <string>
#include <string_view>

namespace zuno {

// The files that pages may load: those that the show names or the program made for display. The scope only
// grows; any thread may call these. A path is allowed as a name, whether or not it exists yet; whoever serves
// it gives out regular files only.
void allow_file(std::string_view path);
void allow_folder(std::string_view path, bool recursive);
bool is_file_allowed(std::string_view path);

// The browser keeps what it has loaded under a path, so a file that was changed while the program runs (a film cut
// anew in the last minute) goes to the pages by another one, which still ends with its own: this gives it. Looks at
// the disk.
std::string path_for_pages(const std::string& path);
// The file itself behind a path that a page asks for.
std::string_view path_on_disk(std::string_view path_for_pages);

}  // namespace zuno
