/*
 * Repeats the system's write until all bytes are taken. After an error, part of them may already
 * be in the file.
 */
#include "base/write_all.h"

#include <unistd.h>

#include <cerrno>

namespace zuno {

Result<> write_all(int file, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = write(file, bytes.data(), bytes.size());
    // A signal came before anything was written, so the same bytes are tried again.
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return std::unexpected(system_error(errno));
    // No progress and no error would otherwise repeat for ever.
    if (written == 0) return fail("failed to write whole buffer");
    // If 4 of 10 bytes were taken, the next round offers the last 6.
    bytes.remove_prefix(static_cast<size_t>(written));
  }
  return {};
}

}  // namespace zuno
