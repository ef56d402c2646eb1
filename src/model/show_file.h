#pragma once

#include <filesystem>
#include <string_view>

#include "base/result.h"
#include "model/atomic_file.h"  // bak_path
#include "model/show.h"

namespace zuno {

// A new show with one output channel, named in the present language.
ShowFile new_empty_show();

// What every show has once it was made or read: at least one output channel, every channel with a name.
void normalize_show(ShowFile& show);

// Messages of failures are for the operator, in the present language; the reason, with line and column, is the
// cause. Nothing partial is kept.
Result<ShowFile> load_show_file(const std::filesystem::path& path);
Result<ShowFile> parse_show_file(std::string_view bytes);

// Replaces the file in one step and keeps the content it had in bak_path(). For files of the operator; `mode`
// is for those that only this user may read.
Result<> write_show_file(const ShowFile& show, const std::filesystem::path& path, mode_t mode = 0666);

}  // namespace zuno
