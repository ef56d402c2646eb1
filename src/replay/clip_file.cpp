/*
 * Writes a clip's file through a callback that places bytes at given offsets, and ties the file's
 * life to a shared object. write_clip creates that object before it opens the file, so that every
 * early return after this drops the last reference and its destructor removes what was written.
 */
#include "replay/clip_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "base/file_descriptor.h"
#include "containers/recording_files.h"

namespace zuno {

// A long film gives up before a recording on the same disk has to. Most clips are too short to matter.
static constexpr size_t look_for_room_every = 64u << 20;

ClipFile::~ClipFile() {
  std::error_code ignored;
  std::filesystem::remove(path, ignored);
}

Result<ClipPtr> write_clip(const std::filesystem::path& path, const std::function<Result<>(WriteAt)>& write) {
  auto clip = std::make_shared<const ClipFile>(path);
  FileDescriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
  if (!file) return std::unexpected(system_error(errno));
  TRY(write([&file, &path, unchecked = size_t{0}](uint64_t offset, std::vector<uint8_t> bytes) mutable -> Result<> {
    unchecked += bytes.size();
    // With pieces of 10 MiB the room is looked at on the seventh, at 70 MiB, and the count starts
    // again from zero.
    if (unchecked > look_for_room_every) {
      TRY(leaves_room(path, room_for_the_show));
      unchecked = 0;
    }
    for (size_t done = 0; done < bytes.size();) {
      const ssize_t written = pwrite(file.get(), bytes.data() + done, bytes.size() - done, static_cast<off_t>(offset + done));
      if (written < 0 && errno == EINTR) continue;
      // pwrite may take only part of the bytes, so the loop goes on from there; a result of zero
      // would repeat for ever and counts as a full disk.
      if (written <= 0) return std::unexpected(system_error(written < 0 ? errno : ENOSPC));
      done += static_cast<size_t>(written);
    }
    return {};
  }));
  return clip;
}

}  // namespace zuno
