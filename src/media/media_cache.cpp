/*
 * Names cached results after the file they were made from and writes them so that no reader meets
 * half a file. The key is a hash of path, size and time of change, so an edited file gets a new
 * folder and the old results are simply no longer found. KeyHash gathers bytes into words of
 * eight, mixes each in, and gives the digits at the end. Writers fill a temporary file first and
 * then rename it.
 */
#include "media/media_cache.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <bit>
#include <cerrno>
#include <fstream>
#include <utility>

#include "base/strings.h"
#include "base/text.h"
#include "state/data_dir.h"

namespace zuno {
namespace {

// The round of SipHash. Each step uses the results of those before it; another order or rotation
// would change every key and orphan the existing folders.
void sip_round(uint64_t (&v)[4]) {
  v[0] += v[1];
  v[1] = std::rotl(v[1], 13) ^ v[0];
  v[0] = std::rotl(v[0], 32);
  v[2] += v[3];
  v[3] = std::rotl(v[3], 16) ^ v[2];
  v[0] += v[3];
  v[3] = std::rotl(v[3], 21) ^ v[0];
  v[2] += v[1];
  v[1] = std::rotl(v[1], 17) ^ v[2];
  v[2] = std::rotl(v[2], 32);
}

// 100-ns intervals between the years 1601 and 1970.
constexpr int64_t epoch = 116444736000000000;

// Has to be called straight after the system call, while errno still belongs to it. On failure
// `info` is not read.
Result<FileFacts> facts_of(const struct stat& info, int outcome) {
  if (outcome != 0) return std::unexpected(system_error(errno));
  // One second and 500 ns after the start of 1970 gives 10,000,000 + 5 + epoch =
  // 116444736010000005.
  const int64_t modified = static_cast<int64_t>(info.st_mtim.tv_sec) * 10'000'000 + info.st_mtim.tv_nsec / 100 + epoch;
  return FileFacts{static_cast<uint64_t>(info.st_size), modified};
}

}  // namespace

Result<FileFacts> file_facts(const std::filesystem::path& path) {
  struct stat info {};
  const int outcome = ::stat(path.c_str(), &info);
  return facts_of(info, outcome);
}

// Tells of the file that is open, even if its path has meanwhile come to name another.
Result<FileFacts> file_facts(const FileDescriptor& file) {
  struct stat info {};
  const int outcome = ::fstat(file.get(), &info);
  return facts_of(info, outcome);
}

void KeyHash::add(const void* bytes, size_t count) {
  const auto* next = static_cast<const unsigned char*>(bytes);
  for (size_t i = 0; i < count; ++i) {
    // The first byte of a word goes lowest: the tenth byte comes at length 9 and is shifted by 8.
    // Since the length runs on between calls, "ab" and "c" hash like "abc".
    tail_ |= static_cast<uint64_t>(next[i]) << (8 * (length_ % 8));
    if (++length_ % 8 == 0) mix(std::exchange(tail_, 0));
  }
}

// Low byte first on every machine, so the key does not depend on the processor's byte order.
void KeyHash::add_number(uint64_t value) {
  for (int i = 0; i < 8; ++i) {
    const auto byte = static_cast<unsigned char>(value >> (8 * i));
    add(&byte, 1);
  }
}

void KeyHash::add_number(uint32_t value) {
  for (int i = 0; i < 4; ++i) {
    const auto byte = static_cast<unsigned char>(value >> (8 * i));
    add(&byte, 1);
  }
}

void KeyHash::add_text(std::string_view text) {
  add(text.data(), text.size());
  // This byte does not occur in UTF-8, so it marks the end: "ab", "c" and "a", "bc" give different
  // keys.
  add("\xff", 1);
}

void KeyHash::mix(uint64_t word) {
  v_[3] ^= word;
  sip_round(v_);
  v_[0] ^= word;
}

std::string KeyHash::digits() const {
  // Finishing works on a copy, so more can be added to this hash afterwards.
  KeyHash last = *this;
  // At most seven bytes are left over, so the top byte is free for the length modulo 256: after 10
  // bytes it is 0x0a.
  last.mix(tail_ | length_ << 56);
  last.v_[2] ^= 0xff;
  for (int i = 0; i < 3; ++i) sip_round(last.v_);
  return fmt::format("{:016x}", last.v_[0] ^ last.v_[1] ^ last.v_[2] ^ last.v_[3]);
}

// Returns the unfinished hash, so that a caller can add more before taking the digits. The order
// of the parts belongs to the key.
KeyHash media_key_hash(std::string_view path, const FileFacts& facts) {
  KeyHash hash;
  hash.add_text(lower_case(valid_utf8(path)));
  hash.add_number(facts.size);
  hash.add_number(uint64_t{1});  // a time follows
  hash.add_number(static_cast<uint64_t>(facts.modified));
  return hash;
}

Result<std::string> hash_media_file(const std::filesystem::path& path) {
  auto facts = file_facts(path);
  if (!facts) return fail(trf("cannot read {}", "không đọc được {}", valid_utf8(path.native())), facts.error());
  return media_key_hash(path.native(), *facts).digits();
}

Result<std::filesystem::path> get_media_cache_dir(std::string_view kind, const std::filesystem::path& path) {
  const std::string key = TRY(hash_media_file(path));
  const std::filesystem::path folder = data_subdir("cache") / kind / key;
  std::error_code code;
  std::filesystem::create_directories(folder, code);
  if (code) return std::unexpected(system_error(code.value()));
  return folder;
}

// The same folder keeps the later rename within one file system. Process id and counter keep
// writers apart, as in tmp-4321-1.png.
std::filesystem::path temporary_name(const std::filesystem::path& path) {
  static std::atomic<uint64_t> counter{0};
  return path.parent_path() / fmt::format("tmp-{}-{}{}", ::getpid(), ++counter, path.extension().native());
}

Result<> put_in_place(const std::filesystem::path& temporary, const std::filesystem::path& path) {
  std::error_code code;
  // Replaces an existing file in one step, so readers see the old one or the new one.
  std::filesystem::rename(temporary, path, code);
  if (!code) return {};
  // Kept before the removal, which overwrites `code`.
  Error error = system_error(code.value());
  std::filesystem::remove(temporary, code);
  return std::unexpected(std::move(error));
}

Result<> write_cache_file(const std::filesystem::path& path, const void* bytes, size_t count) {
  std::error_code code;
  std::filesystem::create_directories(path.parent_path(), code);
  const std::filesystem::path temporary = temporary_name(path);
  {
    std::ofstream file(temporary, std::ios::binary);
    if (!file) return std::unexpected(system_error(errno));
    file.write(static_cast<const char*>(bytes), static_cast<std::streamsize>(count));
    // Buffered bytes may be written only now, so a full disk can show up here; the test has to
    // follow the closing.
    file.close();
    if (!file) {
      const int reason = errno;
      std::filesystem::remove(temporary, code);
      return std::unexpected(system_error(reason));
    }
  }
  return put_in_place(temporary, path);
}

}  // namespace zuno
