#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

struct zip;

namespace zuno {

// A ZIP archive in memory: workbooks and packages of title designs are such files. What an archive says about the
// size of its members is not believed: unpacking stops at the caller's limit.
class Archive {
 public:
  // In the order of the archive's directory; a name may stand there twice.
  const std::vector<std::string>& names() const { return names_; }
  // The first member of this name.
  std::optional<size_t> find(std::string_view name) const;
  // The member's bytes, their checksum verified; none when there are more than the limit.
  Result<std::optional<std::string>> read(size_t member, size_t limit);
  // At the most that many of its first bytes, unverified when there are more.
  Result<std::string> read_start(size_t member, size_t size);
  // Into a new file, piece by piece, its checksum verified; its size. An error when there are more bytes than the limit.
  Result<uint64_t> unpack_to(size_t member, const std::string& path, uint64_t limit);

 private:
  friend Result<Archive> read_archive(std::string_view bytes);
  friend Result<Archive> open_archive(const std::string& path);
  static Archive of(zip* opened);
  Result<std::string> unpack(size_t member, size_t enough);
  struct Close {
    void operator()(zip* archive) const;
  };
  std::unique_ptr<zip, Close> archive_;
  std::vector<std::string> names_;
};

// The bytes must outlive the archive.
Result<Archive> read_archive(std::string_view bytes);
// The same from a file, of which only the members asked for are read: a presentation may hold whole films.
Result<Archive> open_archive(const std::string& path);

struct ArchiveMember {
  std::string name, bytes;
};
// A file of these members, in their order, replacing what is there.
Result<> write_archive(const std::string& path, const std::vector<ArchiveMember>& members);

}  // namespace zuno
