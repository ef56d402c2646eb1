/*
 * Shows an existing folder in the desktop's file manager through xdg-open; anything else is passed
 * over silently, and a failed start is logged.
 */
#include "platform/open_folder.h"

#include "base/log.h"
#include "platform/process.h"

namespace zuno {

void open_folder(const std::filesystem::path& folder) {
  std::error_code problem;
  const std::string path = std::filesystem::absolute(folder, problem);
  if (problem || !std::filesystem::is_directory(path, problem)) return;
  if (auto started = start_program("xdg-open", {path}); !started) {
    log_warn("zuno::desktop", "xdg-open: {}", started.error().full());
  }
}

}  // namespace zuno
