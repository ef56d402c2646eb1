/*
 * Frees disk space on a thread of its own: first unfinished saves in the data folder, then the
 * media cache. The cache is measured as a whole, and only above the trigger do sets go, the least
 * recently written first, until the target is reached. A set is one folder inside a category that
 * can be made again. Disk errors do not end the pass; what cannot be read counts as empty or old.
 */
#include "state/cache_cleaner.h"

#include <algorithm>
#include <chrono>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "state/data_dir.h"

namespace zuno {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// What is younger than this may be at work right now, or is dated in the future.
constexpr auto being_made = 600s;

const fs::file_time_type epoch = std::chrono::file_clock::from_sys(std::chrono::sys_seconds{});

struct Set {
  fs::path path;
  FolderUsage usage;
};

// The entries that can be read; a folder that cannot be listed has none.
std::vector<fs::directory_entry> entries(const fs::path& folder) {
  // Collected before anything is returned, so callers may delete entries while they loop. If
  // listing fails halfway, what was found so far is kept.
  std::vector<fs::directory_entry> found;
  std::error_code problem;
  for (fs::directory_iterator at(folder, problem), end; !problem && at != end; at.increment(problem)) {
    found.push_back(*at);
  }
  return found;
}

// Looks at the entry itself, not at what a link points to. A link to a folder is thus no folder,
// and folder_usage neither leaves the cache nor runs in circles.
bool is_folder(const fs::directory_entry& entry) {
  std::error_code ignored;
  return fs::is_directory(entry.symlink_status(ignored));
}

uint64_t size_of(const fs::directory_entry& entry) {
  std::error_code problem;
  if (!fs::is_regular_file(entry.symlink_status(problem))) return 0;
  const auto size = entry.file_size(problem);
  return problem ? 0 : size;
}

fs::file_time_type time_of(const fs::directory_entry& entry) {
  std::error_code problem;
  if (fs::is_symlink(entry.symlink_status(problem))) return epoch;
  const auto time = entry.last_write_time(problem);
  return problem ? epoch : time;
}

// Other categories count towards the total but are never cleared for space.
bool can_be_made_again(const fs::path& category) {
  const fs::path name = category.filename();
  return name == "pdf" || name == "ppt" || name == "img" || name == "video";
}

// Goes by the extension alone, one level down, whatever the age or use of the set.
void remove_stale_pages(const fs::path& pdf) {
  std::error_code ignored;
  for (const fs::directory_entry& set : entries(pdf)) {
    for (const fs::directory_entry& file : entries(set.path())) {
      if (file.path().extension() == ".lz4") fs::remove(file.path(), ignored);
    }
  }
}

}  // namespace

// The folder's own date is left out: only the entries below it count, so an empty folder has size
// 0 and the time epoch.
FolderUsage folder_usage(const fs::path& folder) {
  FolderUsage usage{0, epoch};
  for (const fs::directory_entry& entry : entries(folder)) {
    const FolderUsage below = is_folder(entry) ? folder_usage(entry.path()) : FolderUsage{size_of(entry), time_of(entry)};
    usage.size += below.size;
    usage.newest = std::max(usage.newest, below.newest);
  }
  return usage;
}

void clean_media_cache(const fs::path& cache, CacheLimits limits, const std::set<fs::path>& in_use) {
  remove_stale_pages(cache / "pdf");
  const auto now = fs::file_time_type::clock::now();
  std::error_code problem;
  uint64_t total = 0;
  std::vector<Set> sets;
  for (const fs::directory_entry& entry : entries(cache)) {
    if (!is_folder(entry)) {
      const std::string name = entry.path().filename();
      const bool expired = name.size() > 4 && name.starts_with("live_") && now - time_of(entry) >= 86401s;
      if (expired) {
        fs::remove(entry.path(), problem);
      } else {
        total += size_of(entry);
      }
      continue;
    }
    for (const fs::directory_entry& inside : entries(entry.path())) {
      const bool folder = is_folder(inside);
      // Replay clips go when the next replay buffer starts. The films of other shows need not make room for them.
      if (!folder && entry.path().filename() == "replay") continue;
      FolderUsage usage = folder ? folder_usage(inside.path()) : FolderUsage{size_of(inside), time_of(inside)};
      total += usage.size;
      // Paths are compared as written, so in_use must name the sets by the same cache path.
      if (folder && can_be_made_again(entry.path()) && !in_use.contains(inside.path())) {
        sets.push_back({inside.path(), usage});
      }
    }
  }
  // Two limits keep a cache near the edge from being cleaned at each start. With a trigger of 10,
  // a target of 7 and a total of 12, sets of 2 go until 6 is left.
  if (total <= limits.trigger) return;

  std::ranges::stable_sort(sets, {}, [](const Set& set) { return set.usage.newest; });
  const uint64_t before = total;
  size_t removed = 0;
  for (const Set& set : sets) {
    if (total <= limits.target) break;
    if (now - set.usage.newest < being_made) continue;
    fs::remove_all(set.path, problem);
    // The size stays in the total, so the next set is tried instead.
    if (problem) continue;
    total -= set.usage.size;
    ++removed;
  }
  log_info("zuno::store", "{}", trf("Cache cleanup: {} MB -> {} MB (removed {} old sets)",
                                    "Dọn cache: {} MB -> {} MB (xóa {} bộ cũ)", before >> 20, total >> 20, removed));
}

// Looks at the top level only. A young .tmp file stays, as a save may still be writing it.
void remove_broken_saves(const fs::path& data) {
  const auto now = fs::file_time_type::clock::now();
  std::error_code ignored;
  for (const fs::directory_entry& entry : entries(data)) {
    const bool at_work = now - time_of(entry) < being_made;
    if (entry.path().extension() == ".tmp" && !is_folder(entry) && !at_work) fs::remove(entry.path(), ignored);
  }
}

// in_use is called on the cleaner's thread, just before the cache is cleaned, so it must be
// callable from there.
void start_cache_cleaner(std::function<std::set<fs::path>()> in_use) {
  start_detached("zuno-cleaner", [in_use = std::move(in_use)] {
    remove_broken_saves(data_dir());
    clean_media_cache(data_subdir("cache"), {}, in_use());
  });
}

}  // namespace zuno
