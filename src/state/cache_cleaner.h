#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <set>

namespace zuno {

// Once per start, on a thread of its own: removes what is left over in the cache folder and, above 2 GiB, the
// sets that were made longest ago until 1.5 GiB remain. Only what can be made again goes: page and slide images,
// converted videos, picture copies. Titles, generated pictures and replay clips are the operator's. `in_use` names
// the sets of the present show, which stay whatever their size: a film whose copy is gone cannot be played for as long
// as the next conversion takes.
void start_cache_cleaner(std::function<std::set<std::filesystem::path>()> in_use);

// Removes the temporary files of saves that a full disk or a sudden end broke off; each try leaves one.
void remove_broken_saves(const std::filesystem::path& data);

// The cleaning itself, with the limits open to tests.
struct CacheLimits {
  uint64_t trigger = uint64_t{2} << 30;
  uint64_t target = uint64_t{3} << 29;
};
void clean_media_cache(const std::filesystem::path& cache, CacheLimits limits = {},
                       const std::set<std::filesystem::path>& in_use = {});

// Size of all files below a folder and the time of the newest. Links count as themselves.
struct FolderUsage {
  uint64_t size = 0;
  std::filesystem::file_time_type newest;
};
FolderUsage folder_usage(const std::filesystem::path& folder);

}  // namespace zuno
