#include "platform/linux/page_storage.h"

#include <fcntl.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <atomic>
#include <string>
#include <string_view>

#include "base/file_descriptor.h"

namespace zuno::web {

namespace {

constexpr uint64_t most_stored = 500'000'000;  // by all sites together; one of them gets 60 % of it

std::atomic<const std::string*> storage;  // null before there is one

uint64_t size_of(const std::string& folder) {
  uint64_t size = 0;
  std::error_code gone;
  for (std::filesystem::recursive_directory_iterator file(folder, gone), end; !gone && file != end; file.increment(gone)) {
    std::error_code ignored;
    const uint64_t bytes = file->is_regular_file(ignored) ? file->file_size(ignored) : 0;
    if (!ignored) size += bytes;
  }
  return size;
}

}  // namespace

void limit_page_storage(const std::filesystem::path& folder) { storage = new std::string(folder.native()); }

}  // namespace zuno::web

// The browser engine gives pages most of the disk and has no setting for that. It asks here how large the disk is and how
// much is free, and keeps to the answer: this one stands before the C library's. For its own folder it is told of a small
// disk that holds nothing else.
extern "C" __attribute__((visibility("default"))) int statvfs64(const char* path, struct statvfs64* facts) noexcept {
  const zuno::FileDescriptor place(open(path, O_PATH | O_CLOEXEC));
  if (!place || fstatvfs64(place.get(), facts) != 0) return -1;
  const std::string* folder = zuno::web::storage;
  if (!folder || !std::string_view(path).starts_with(*folder)) return 0;
  const uint64_t used = std::min(zuno::web::size_of(*folder), zuno::web::most_stored);
  facts->f_blocks = zuno::web::most_stored / facts->f_frsize;
  facts->f_bavail = facts->f_bfree = std::min<uint64_t>(facts->f_bavail, (zuno::web::most_stored - used) / facts->f_frsize);
  return 0;
}
