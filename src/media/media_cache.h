#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/file_descriptor.h"
#include "base/result.h"

namespace zuno {

// Everything made from a media file (page images, slide images, PNG copies, playable copies) lies in a folder
// of its own under the data directory. Its name comes from the file's path, size and last-write time, so that
// an edited file gets a new folder and an old picture is never shown for it. Any thread.

// What tells one version of a file from the next. The time counts 100 ns from the year 1601.
struct FileFacts {
  uint64_t size = 0;
  int64_t modified = 0;
  bool operator==(const FileFacts&) const = default;
};
// Follows links; the error is the system's.
Result<FileFacts> file_facts(const std::filesystem::path& path);
Result<FileFacts> file_facts(const FileDescriptor& file);

// The 64-bit hash behind the folder names: SipHash-1-3 without a key.
class KeyHash {
 public:
  void add(const void* bytes, size_t count);
  void add_number(uint64_t value);  // 8 bytes, least significant first
  void add_number(uint32_t value);  // 4 bytes
  void add_text(std::string_view text);  // closed by a byte that no text contains
  // 16 hexadecimal digits.
  std::string digits() const;

 private:
  void mix(uint64_t word);

  uint64_t v_[4] = {0x736f6d6570736575, 0x646f72616e646f6d, 0x6c7967656e657261, 0x7465646279746573};
  uint64_t tail_ = 0;
  uint64_t length_ = 0;
};

// The part that all names share: path in lower case, size, time.
KeyHash media_key_hash(std::string_view path, const FileFacts& facts);

// The file's key, or "cannot read ...".
Result<std::string> hash_media_file(const std::filesystem::path& path);

// The file's folder for one kind of content ("pdf", "ppt", "img"), made when missing.
Result<std::filesystem::path> get_media_cache_dir(std::string_view kind, const std::filesystem::path& path);

// Writes a whole file or nothing, and makes its folder again when someone has deleted it. Other than the show's
// files these can be made anew, so nothing waits until they are safe on the disk.
Result<> write_cache_file(const std::filesystem::path& path, const void* bytes, size_t count);
// The same for who writes the file itself: a name beside `path` that no other job uses, and the step that gives the
// finished file its own name, or deletes it.
std::filesystem::path temporary_name(const std::filesystem::path& path);
Result<> put_in_place(const std::filesystem::path& temporary, const std::filesystem::path& path);

}  // namespace zuno
