/*
 * Holds an exclusive flock on a file in the data directory for as long as the process lives. A
 * refused try is repeated until the wait is over and becomes an error then; a folder that cannot
 * be written or locked lets the start go on. The first of these cases also sets the flag by which
 * the exit and the restart skip waiting for saves.
 */
#include "shell/instance_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <atomic>
#include <cerrno>
#include <thread>

#include "base/file_descriptor.h"
#include "base/log.h"
#include "base/text.h"

namespace zuno {

static std::atomic<bool> keeps_nothing{false};
bool is_anything_kept() { return !keeps_nothing; }

Result<> lock_data_directory(const std::filesystem::path& folder, std::chrono::milliseconds wait) {
  static FileDescriptor lock;
  FileDescriptor file(open((folder / "zuno.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!file) {
    const std::string why = system_error(errno).text;
    keeps_nothing = true;
    // A disk that takes nothing any more must not take the show off air as well.
    log_error("zuno", "{}",
              trf("The data directory {} cannot be written, nothing will be kept: {}",
                  "Không ghi được thư mục dữ liệu {}, sẽ không lưu được gì: {}", folder.string(), why));
    return {};
  }
  const auto end = std::chrono::steady_clock::now() + wait;
  while (flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno != EWOULDBLOCK && errno != EINTR) return {};  // not every network disk can lock
    // Checked after a try, so a wait of zero still tries once.
    if (std::chrono::steady_clock::now() >= end) {
      return fail(trf("Zuno is already running with the data directory {}",
                      "Zuno đang chạy với thư mục dữ liệu {}", folder.string()));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  // Closing this descriptor would give up the lock; the static keeps it open after the return.
  lock = std::move(file);
  return {};
}

}  // namespace zuno
