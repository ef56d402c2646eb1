#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "base/guarded.h"

// Takes the place of the system's fsync in the whole test program, so one file of it includes this. Tells which files a
// power failure would have left whole.
inline zuno::Guarded<std::set<ino_t>> synced_files;

int fsync(int file) {
  struct stat facts {};
  if (fstat(file, &facts) != 0) return -1;
  synced_files.lock()->insert(facts.st_ino);
  return 0;
}

inline bool is_on_disk(const std::filesystem::path& path) {
  struct stat facts {};
  return stat(path.c_str(), &facts) == 0 && synced_files.lock()->contains(facts.st_ino);
}
