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
std::map<fs::path, bool> damaged;  // true once copied
}  // namespace

void remember_damaged(const fs::path& path) {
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
    if (fs::copy_file(path, copy, problem) || problem != std::errc::file_exists) break;
  }
  return true;
}

}  // namespace zuno
