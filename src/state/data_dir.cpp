/*
 * Finds the folders for the program's files and makes them. ZUNO_DATA_DIR goes first whenever it
 * is set; otherwise the default folder is prepared once, older autosaves renamed, and its path
 * kept for the run.
 */
#include "state/data_dir.h"

#include <fcntl.h>
#include <pwd.h>

#include <cerrno>
#include <cstdlib>
#include <system_error>

namespace zuno {

namespace fs = std::filesystem;

namespace {

constexpr const char* application_id = "app.zuno.desktop";

// A HOME that is not a full path is passed over for the user's entry in the password database, and
// "/" is the last resort.
fs::path home() {
  if (const char* home = std::getenv("HOME"); home && *home == '/') return home;
  const passwd* user = getpwuid(getuid());
  return user && user->pw_dir ? user->pw_dir : "/";
}

const char* chosen_dir() {
  const char* folder = std::getenv("ZUNO_DATA_DIR");
  return folder && *folder ? folder : nullptr;
}

// Shows and settings are nobody else's business, stream keys least of all.
void make_private_folder(const fs::path& folder) {
  std::error_code ignored;
  // create_directories is true only when it made the folder, so the permissions of one that exists
  // stay as the user set them.
  if (fs::create_directories(folder, ignored)) fs::permissions(folder, fs::perms::owner_all, ignored);
}

fs::path make_default_dir() {
  const fs::path folder = local_app_data() / "Zuno";
  make_private_folder(folder);
  std::error_code ignored;
  // Renames only while no autosave.zushow exists, or the older show would replace the newer. The
  // backup follows; if there is none, the error is ignored.
  if (!fs::exists(folder / "autosave.zushow", ignored) && fs::exists(folder / "autosave.vyshow", ignored)) {
    fs::rename(folder / "autosave.vyshow", folder / "autosave.zushow", ignored);
    fs::rename(folder / "autosave.vyshow.bak", folder / "autosave.zushow.bak", ignored);
  }
  return folder;
}

}  // namespace

fs::path local_app_data() {
  if (const char* folder = std::getenv("LOCALAPPDATA")) return folder;
  if (const char* folder = std::getenv("XDG_DATA_HOME"); folder && *folder == '/') return folder;
  return home() / ".local/share";
}

fs::path data_dir() {
  if (const char* chosen = chosen_dir()) {
    std::error_code ignored;
    const fs::path folder = fs::absolute(chosen, ignored);  // pages load files by their full path
    make_private_folder(folder);
    return folder;
  }
  // A static is set up once even when threads race, so no caller gets the path before the renaming
  // is over.
  static const fs::path folder = make_default_dir();
  return folder;
}

fs::path data_subdir(std::string_view name) {
  const fs::path folder = data_dir() / name;
  std::error_code ignored;
  fs::create_directories(folder, ignored);
  return folder;
}

fs::path webview_data_dir() {
  if (chosen_dir()) return data_dir() / "EBWebView";
  return local_app_data() / application_id / "EBWebView";
}

Result<FileDescriptor> open_log_file(std::string_view stamp) {
  const fs::path path = data_subdir("logs") / ("zuno-" + std::string(stamp) + ".log");
  // O_APPEND puts each write at the end, so a second start with the same stamp adds to the log.
  // The mode counts only for a new file.
  FileDescriptor file(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
  if (!file) return std::unexpected(system_error(errno));
  return file;
}

}  // namespace zuno
