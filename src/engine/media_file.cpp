/*
 * Checks media before use: two functions ask the file system about an absolute path, and one
 * judges a source by its ending alone, without touching the disk.
 */
#include "engine/media_file.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>

#include "base/strings.h"
#include "base/text.h"

namespace zuno {

// A relative path would mean another file whenever the program is started elsewhere, and the pages cannot load it.
bool is_file(const std::string& path) {
  struct stat info {};
  return path.starts_with('/') && ::stat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode);
}

bool is_sound_file(std::string_view source) {
  constexpr std::array<std::string_view, 8> kinds{"mp3", "wav", "m4a", "aac", "ogg", "oga", "opus", "flac"};
  size_t dot = source.rfind('.');
  if (dot == std::string_view::npos) return false;
  std::string_view extension = source.substr(dot + 1);
  // Cuts off a query or fragment: "song.MP3?v=2" leaves "MP3", which matches "mp3" once lowered.
  extension = extension.substr(0, extension.find_first_of("?#"));
  return std::ranges::find(kinds, lower_ascii(extension)) != kinds.end();
}

Result<> check_media_file(const std::string& path) {
  struct stat info {};
  // stat follows links, so a link to a regular file passes, and the size tested below is that of
  // its target.
  if (!path.starts_with('/') || ::stat(path.c_str(), &info) != 0 || !S_ISREG(info.st_mode)) {
    return fail(trf("file not found: {}", "không tìm thấy tệp {}", path));
  }
  if (info.st_size == 0) return fail(trf("empty file (0 bytes): {}", "tệp rỗng (0 byte): {}", path));
  return {};
}

}  // namespace zuno
