#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <condition_variable>
#include <mutex>
#include <string>
#include <string_view>

// Takes the place of the system's stat in the whole test program. While one of these lives, the folder is on a drive that
// has gone away: whoever looks at a file in it waits.
class SilentDrive {
 public:
  explicit SilentDrive(const std::string& folder) { set_folder(folder + "/"); }
  ~SilentDrive() { set_folder(""); }
  SilentDrive(const SilentDrive&) = delete;

  static void wait_for_visitor() {
    std::unique_lock held(lock_);
    changed_.wait(held, [] { return visitors_ > 0; });
  }
  static void visit(std::string_view path) {
    std::unique_lock held(lock_);
    const auto answers = [&] { return folder_.empty() || !path.starts_with(folder_); };
    if (answers()) return;
    ++visitors_;
    changed_.notify_all();
    changed_.wait(held, answers);
    --visitors_;
  }

 private:
  static void set_folder(std::string folder) {
    std::lock_guard held(lock_);
    folder_ = std::move(folder);
    changed_.notify_all();
  }
  inline static std::mutex lock_;
  inline static std::condition_variable changed_;
  inline static std::string folder_;
  inline static int visitors_ = 0;
};

[[gnu::used]] inline int stat(const char* path, struct stat* facts) noexcept {
  SilentDrive::visit(path);
  return fstatat(AT_FDCWD, path, facts, 0);
}
