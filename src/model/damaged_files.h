#pragma once

#include <filesystem>

namespace zuno {

// A show or settings file that does not read is still somebody's work, whether its content or the disk is damaged or it
// belongs to another user. Its reader remembers it here, and the next write over it first keeps it beside it
// ("<path>.damaged") and leaves the backup copy alone, which may be the last good one. Any thread may call these.
void remember_damaged(const std::filesystem::path& path);
void forget_damaged(const std::filesystem::path& path);
// True when `path` was remembered; it is kept once.
bool keep_damaged(const std::filesystem::path& path);

}  // namespace zuno
