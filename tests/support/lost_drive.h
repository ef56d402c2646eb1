#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <string>

// The file's drive goes away and comes back at once: whoever has the file open can read nothing of it any more.
inline void lose_drive_of(const std::string& path) {
  const int unreadable = open(path.c_str(), O_WRONLY | O_CLOEXEC);
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code closed;
    const int file = std::stoi(entry.path().filename());
    if (file != unreadable && std::filesystem::read_symlink(entry, closed) == path) dup2(unreadable, file);
  }
  close(unreadable);
}
