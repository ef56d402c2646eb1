/*
 * Reads and writes zip archives through libzip. An opened archive keeps its member names in the
 * library's order, so that a position found by name is also the index under which the member is
 * unpacked. Reading into memory goes through one loop that stops early at a limit, while unpacking
 * to disk goes piece by piece and needs little memory for large members. Writing first only
 * collects the members; the file comes into being when the archive is closed.
 */
#include <fcntl.h>
#include <zip.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "base/file_descriptor.h"
#include "base/write_all.h"
#include "platform/archive.h"

namespace zuno {

namespace {

// The library may keep this text inside the error itself, so it has to be fetched before
// zip_error_fini.
Error text_of(zip_error_t* error) { return Error(zip_error_strerror(error)); }

struct CloseMember {
  void operator()(zip_file_t* member) const { zip_fclose(member); }
};

}  // namespace

// Discarding closes without writing anything, which suits an archive that was opened for reading.
void Archive::Close::operator()(zip* archive) const { zip_discard(archive); }

// Takes over the opened archive, which is closed with the returned object.
Archive Archive::of(zip* opened) {
  Archive archive;
  archive.archive_.reset(opened);
  const zip_int64_t count = zip_get_num_entries(opened, 0);
  for (zip_int64_t i = 0; i < count; ++i) {
    const char* name = zip_get_name(opened, static_cast<zip_uint64_t>(i), ZIP_FL_ENC_GUESS);
    // A member without a readable name still gets an entry; leaving it out would shift all later
    // names away from their indexes.
    archive.names_.emplace_back(name ? name : "");
  }
  return archive;
}

Result<Archive> open_archive(const std::string& path) {
  int code = 0;
  if (zip_t* opened = zip_open(path.c_str(), ZIP_RDONLY, &code)) return Archive::of(opened);
  zip_error_t error;
  zip_error_init_with_code(&error, code);
  const Error why = text_of(&error);
  zip_error_fini(&error);
  return std::unexpected(why);
}

// The bytes are not copied: they must stay in place and unchanged as long as the returned archive
// is used.
Result<Archive> read_archive(std::string_view bytes) {
  zip_error_t error;
  // To the library an empty file is an empty archive; here it is a file that was never written.
  if (bytes.empty()) {
    zip_error_init_with_code(&error, ZIP_ER_NOZIP);
    return std::unexpected(text_of(&error));
  }
  zip_error_init(&error);
  zip_source_t* source = zip_source_buffer_create(bytes.data(), bytes.size(), 0, &error);
  zip_t* opened = source ? zip_open_from_source(source, ZIP_RDONLY, &error) : nullptr;
  if (!opened) {
    // Only a successful opening takes over the source; after a failure it is still ours to free.
    if (source) zip_source_free(source);
    const Error why = text_of(&error);
    zip_error_fini(&error);
    return std::unexpected(why);
  }
  return Archive::of(opened);
}

// Where several members have the same name, the first one is found.
std::optional<size_t> Archive::find(std::string_view name) const {
  const auto found = std::ranges::find(names_, name);
  if (found == names_.end()) return std::nullopt;
  return static_cast<size_t>(found - names_.begin());
}

// Stops once there are more than `enough` bytes.
Result<std::string> Archive::unpack(size_t member, size_t enough) {
  const std::unique_ptr<zip_file_t, CloseMember> file(zip_fopen_index(archive_.get(), member, 0));
  if (!file) return std::unexpected(text_of(zip_get_error(archive_.get())));
  constexpr size_t kStep = 256 << 10;
  std::string bytes;
  for (;;) {
    const size_t had = bytes.size();
    bytes.resize(had + kStep);
    // The last read, which gives nothing, is the one that verifies the checksum.
    const zip_int64_t got = zip_fread(file.get(), bytes.data() + had, kStep);
    if (got < 0) return std::unexpected(text_of(zip_file_get_error(file.get())));
    bytes.resize(had + static_cast<size_t>(got));
    // The result may be longer than asked, by up to one step: with 300 KiB as enough, two full
    // reads give 512 KiB. At exactly that size the loop reads on, so a member that just fits is
    // still verified.
    if (got == 0 || bytes.size() > enough) return bytes;
  }
}

// Too large is not an error but an empty optional; errors are left for members that cannot be
// unpacked.
Result<std::optional<std::string>> Archive::read(size_t member, size_t limit) {
  std::string bytes = TRY(unpack(member, limit));
  if (bytes.size() > limit) return std::optional<std::string>();
  return std::optional(std::move(bytes));
}

// Whatever lies beyond the wanted start is never unpacked to its end, so damage further back goes
// unnoticed.
Result<std::string> Archive::read_start(size_t member, size_t size) {
  std::string bytes = TRY(unpack(member, size));
  if (bytes.size() > size) bytes.resize(size);
  return bytes;
}

// Returns the unpacked size. After an error, the file stays with what was written until then.
Result<uint64_t> Archive::unpack_to(size_t member, const std::string& path, uint64_t limit) {
  const std::unique_ptr<zip_file_t, CloseMember> packed(zip_fopen_index(archive_.get(), member, 0));
  if (!packed) return std::unexpected(text_of(zip_get_error(archive_.get())));
  const FileDescriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!file) return fail(path, system_error(errno));
  std::array<char, 64 << 10> piece;
  for (uint64_t size = 0;;) {
    const zip_int64_t got = zip_fread(packed.get(), piece.data(), piece.size());
    if (got < 0) return std::unexpected(text_of(zip_file_get_error(packed.get())));
    if (got == 0) return size;
    size += static_cast<uint64_t>(got);
    // Checked before the piece is written, so the file on disk never grows beyond the limit.
    if (size > limit) return fail(names_[member] + ": too large");
    TRY(write_all(file.get(), {piece.data(), static_cast<size_t>(got)}));
  }
}

Result<> write_archive(const std::string& path, const std::vector<ArchiveMember>& members) {
  int code = 0;
  // Every early return discards the archive and leaves a file that is already at this path as it
  // was.
  std::unique_ptr<zip_t, decltype(&zip_discard)> archive(zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, &code), zip_discard);
  if (!archive) {
    zip_error_t error;
    zip_error_init_with_code(&error, code);
    return std::unexpected(text_of(&error));
  }
  for (const ArchiveMember& member : members) {
    // The source only points at the member's bytes, which are read in zip_close; they must not
    // change before.
    zip_source_t* source = zip_source_buffer(archive.get(), member.bytes.data(), member.bytes.size(), 0);
    // Adding fails for a name that is already in the archive. On success the archive owns the
    // source, otherwise it has to be freed here.
    if (!source || zip_file_add(archive.get(), member.name.c_str(), source, ZIP_FL_ENC_UTF_8) < 0) {
      if (source) zip_source_free(source);
      return std::unexpected(text_of(zip_get_error(archive.get())));
    }
  }
  // A failed close leaves the archive open, so it is still discarded on return; a successful one
  // has freed it, hence the release.
  if (zip_close(archive.get()) != 0) return std::unexpected(text_of(zip_get_error(archive.get())));
  archive.release();
  return {};
}

}  // namespace zuno
