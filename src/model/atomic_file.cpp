#include "model/atomic_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <system_error>

#include "base/file_descriptor.h"
#include "base/write_all.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {

// One counter for every file of the process.
std::atomic<uint64_t> next_temporary{0};

struct Temporary {
  fs::path path;
  FileDescriptor file;
};

// Another process may count through the same names: who holds the lock owns the file, the other takes the next.
Result<Temporary> open_temporary(const fs::path& target, mode_t mode) {
  for (;;) {
    fs::path path = target;
    path += "." + std::to_string(next_temporary.fetch_add(1)) + ".tmp";
    FileDescriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, mode));
    if (!file) return std::unexpected(system_error(errno));
    if (flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
      if (errno == EWOULDBLOCK) continue;
      if (errno != ENOLCK && errno != ENOTSUP) return std::unexpected(system_error(errno));  // not every share locks
    }
    // One that an interrupted save has left may be open to everybody.
    if (mode == private_file) fchmod(file.get(), mode);
    if (ftruncate(file.get(), 0) != 0) return std::unexpected(system_error(errno));
    return Temporary{std::move(path), std::move(file)};
  }
}

// The file that is about to be replaced lives on under the backup's name: a show with photos is saved after every edit,
// and copying it would be half of the work. Not every disk can do that.
bool keep_as_second_name(const fs::path& path) {
  fs::path fresh = path;
  fresh += "." + std::to_string(next_temporary.fetch_add(1)) + ".bak.tmp";
  if (link(path.c_str(), fresh.c_str()) != 0) return false;
  const bool kept = rename(fresh.c_str(), bak_path(path).c_str()) == 0;
  unlink(fresh.c_str());  // still there when both were one file already
  return kept;
}

void keep_copy(const fs::path& path) {
  std::error_code ignored;
  if (!fs::is_regular_file(path, ignored)) return;
  const auto size = fs::file_size(path, ignored);
  if (ignored || size == 0) return;
  if (!fs::is_symlink(path, ignored) && keep_as_second_name(path)) return;
  fs::copy_file(path, bak_path(path), fs::copy_options::overwrite_existing, ignored);
}

// The file that a name stands for, whether or not it exists.
fs::path follow_links(fs::path path) {
  std::error_code no_link;
  for (int steps = 0; steps < 40; ++steps) {  // as many as the system follows
    const fs::path next = fs::read_symlink(path, no_link);
    if (no_link) break;
    path = path.parent_path() / next;
  }
  return path;
}

}  // namespace

fs::path bak_path(const fs::path& path) {
  fs::path backup = path;
  backup += ".bak";
  return backup;
}

Result<> write_file_atomic(const fs::path& path, std::string_view bytes, bool keep_backup, mode_t mode) {
  const fs::path target = follow_links(path);
  Temporary temporary = TRY(open_temporary(target, mode));
  if (auto written = write_all(temporary.file.get(), bytes); !written) {
    // What was written goes: a recording on the same disk may need the room.
    std::error_code ignored;
    fs::resize_file(temporary.path, 0, ignored);
    return written;
  }
  if (fsync(temporary.file.get()) != 0) return std::unexpected(system_error(errno));
  if (mode == private_file) chmod(target.c_str(), mode);  // the copy of it holds the same secrets
  if (keep_backup) keep_copy(path);
  // The lock goes only after the rename: until then the name is ours.
  if (rename(temporary.path.c_str(), target.c_str()) != 0) return std::unexpected(system_error(errno));
  // The rename itself lasts through a power failure only once the folder is on the disk; the new content is in
  // place either way.
  const fs::path folder = target.has_parent_path() ? target.parent_path() : ".";
  if (FileDescriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)); opened) fsync(opened.get());
  return {};
}

Result<> sync_file(const fs::path& path) {
  const FileDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return std::unexpected(system_error(errno));
  // Some file systems do not offer it; only a real loss counts.
  if (fsync(file.get()) != 0 && errno != EINVAL && errno != ENOSYS) return std::unexpected(system_error(errno));
  return {};
}

Result<std::string> read_file(const fs::path& path, size_t at_most) {
  // Without O_NONBLOCK, opening a pipe would wait for its writer.
  FileDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!file) return std::unexpected(system_error(errno));
  struct stat info {};
  if (fstat(file.get(), &info) != 0) return std::unexpected(system_error(errno));
  if (S_ISDIR(info.st_mode)) return std::unexpected(system_error(EISDIR));
  if (!S_ISREG(info.st_mode)) return fail("not a regular file");

  // Some files (in /proc) tell no size, and any may grow meanwhile; one byte more shows the end without growing.
  std::string bytes(std::min(at_most, static_cast<size_t>(info.st_size) + 1), '\0');
  size_t filled = 0;
  while (filled < at_most) {
    if (filled == bytes.size()) bytes.resize(std::min(at_most, 2 * filled));
    const ssize_t got = read(file.get(), bytes.data() + filled, bytes.size() - filled);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return std::unexpected(system_error(errno));
    if (got == 0) break;
    filled += static_cast<size_t>(got);
  }
  bytes.resize(filled);
  return bytes;
}

}  // namespace zuno
