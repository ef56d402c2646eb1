#include "platform/open_folder.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>

#include "base/log.h"
#include "base/thread.h"

namespace zuno {

void open_folder(const std::filesystem::path& folder) {
  std::error_code problem;
  std::string path = std::filesystem::absolute(folder, problem);
  if (problem || !std::filesystem::is_directory(path, problem)) return;
  char program[] = "xdg-open";
  char* arguments[] = {program, path.data(), nullptr};
  pid_t child = 0;
  if (int code = posix_spawnp(&child, program, nullptr, nullptr, arguments, environ); code != 0) {
    log_warn("zuno::desktop", "xdg-open: {}", std::strerror(code));
    return;
  }
  start_detached("zuno-open-folder", [child] { waitpid(child, nullptr, 0); });
}

}  // namespace zuno
