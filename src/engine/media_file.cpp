#include "engine/media_file.h"

#include <sys/stat.h>

#include "base/text.h"

namespace zuno {

bool is_file(const std::string& path) {
  struct stat info {};
  return ::stat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode);
}

Result<> check_media_file(const std::string& path) {
  struct stat info {};
  if (::stat(path.c_str(), &info) != 0 || !S_ISREG(info.st_mode)) {
    return fail(trf("file not found: {}", "không tìm thấy tệp {}", path));
  }
  if (info.st_size == 0) return fail(trf("empty file (0 bytes): {}", "tệp rỗng (0 byte): {}", path));
  return {};
}

}  // namespace zuno
