#include "model/damaged_files.h"

#include <map>
#include <mutex>
#include <string>
#include <system_error>
#include <utility>

namespace zuno {

namespace fs = std::filesystem;

namespace {
std::mutex lock;
std::map<fs::path, bool> damaged;  // true once kept
}  // namespace

void remember_damaged(const fs::path& path) {
  std::error_code ignored;
  if (!fs::is_regular_file(path, ignored)) return;
  std::lock_guard guard(lock);
  damaged.emplace(path, false);
}

void forget_damaged(const fs::path& path) {
  std::lock_guard guard(lock);
  damaged.erase(path);
}

bool keep_damaged(const fs::path& path) {
  {
    std::lock_guard guard(lock);
    auto found = damaged.find(path);
    if (found == damaged.end()) return false;
    if (std::exchange(found->second, true)) return true;
  }
  // An older one is kept too, up to a number that no accident reaches.
  for (int number = 1; number < 100; ++number) {
    fs::path copy = path;
    copy += number == 1 ? ".damaged" : ".damaged" + std::to_string(number);
    std::error_code problem;
    fs::create_hard_link(path, copy, problem);  // needs no room, and reads nothing
    if (problem == std::errc::file_exists) continue;
    const bool kept = !problem || fs::copy_file(path, copy, problem);
    if (!kept && problem == std::errc::permission_denied) fs::rename(path, copy, problem);  // another user's
    if (kept && fs::is_symlink(path, problem)) fs::remove(path, problem);  // a save would follow it to what was kept
    break;
  }
  return true;
}

}  // namespace zuno
