#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/file_descriptor.h"

namespace zuno {

// The files that pages may load: those that the show names or the program made for display. The scope only
// grows; any thread may call these. A path is allowed as a name, whether or not it exists yet; whoever serves
// it gives out regular files only.
void allow_file(std::string_view path);
void allow_folder(std::string_view path, bool recursive);
bool is_file_allowed(std::string_view path);
// Whether it lies in a folder that is allowed with everything below: such are filled by the program alone.
bool is_file_of_program(std::string_view path);

// Whether the file lies in this folder or below it, wherever links lead. Looks at the disk.
bool is_in_folder(const std::string& folder, const std::string& path);

// A page file may come from anyone, and whatever it reads it can send away: it gets what lies in its own folder, nothing
// else. The first file that it was refused since it was opened, for whoever shows the page; empty: none.
void note_refused_file(const std::string& page, const std::string& file);
void forget_refused_file(const std::string& page);
std::string refused_file(const std::string& page);

// The browser keeps what it has loaded under a path, so a file that was changed while the program runs (a film cut
// anew in the last minute) goes to the pages by another one, which still ends with its own: this gives it. Looks at
// the disk.
std::string path_for_pages(const std::string& path);
// The file itself behind a path that a page asks for.
std::string_view path_on_disk(std::string_view path_for_pages);

// Opens a file as pages get it. While someone holds on to it, everyone gets the same file, although its name may have
// gone to another one since, or the file may have been deleted: a film on air comes back for more of itself at every
// loop and seek. Null when it cannot be opened. Looks at the disk; letting go never waits for it.
using KeptFile = std::shared_ptr<const FileDescriptor>;
KeptFile keep_file(const std::string& path_for_pages);

}  // namespace zuno
