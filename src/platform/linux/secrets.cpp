/*
 * Turns a secret into printable text that can be stored among ordinary data, and turns it back.
 * Sealing fetches the key, making one on first need, encrypts under a fresh nonce and writes the
 * result as digits behind a mark. Unsealing goes the same way backwards but never makes a key.
 * Callers get no error value: a failure comes back as an empty string, which is_secret_lost tells
 * apart from nothing having been stored.
 */
#include "platform/secrets.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <pwd.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <optional>
#include <system_error>
#include <vector>

#include "base/file_descriptor.h"
#include "base/hex.h"
#include "base/log.h"
#include "base/result.h"
#include "base/strings.h"

// A sealed text is the prefix and, in hexadecimal: nonce, AES-256-GCM ciphertext, tag. The key is a file of this
// user's configuration folder, apart from the data folder: a copied data folder does not open itself.

namespace zuno {

namespace fs = std::filesystem;

namespace {

// unseal_secret hands back a text without this mark as it stands, so a new mark would make texts
// already stored pass for plain ones.
constexpr std::string_view prefix = "dpapi:";
// Not stored in the sealed text: both directions feed in the same bytes, and a changed wording
// makes earlier texts fail their tag check.
constexpr std::string_view bound_to = "Zuno secrets v1";  // authenticated with every secret
constexpr size_t nonce_size = 12, tag_size = 16;
using Key = std::array<uint8_t, 32>;
using Bytes = std::vector<uint8_t>;

fs::path key_path() {
  const char* config = std::getenv("XDG_CONFIG_HOME");
  if (config && *config == '/') return fs::path(config) / "Zuno/sealing.key";
  const char* home = std::getenv("HOME");
  // The user database is asked only when HOME is no absolute path. With HOME=/home/me and no
  // XDG_CONFIG_HOME the key is /home/me/.config/Zuno/sealing.key.
  const passwd* user = home && *home == '/' ? nullptr : getpwuid(getuid());
  return fs::path(user ? user->pw_dir : home ? home : "/") / ".config/Zuno/sealing.key";
}

Result<Key> read_key(const fs::path& path) {
  // O_NONBLOCK keeps the open from hanging if a named pipe lies at this path.
  const FileDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!file) return std::unexpected(system_error(errno));
  Key key;
  const ssize_t got = read(file.get(), key.data(), key.size());
  if (got < 0) return std::unexpected(system_error(errno));
  if (got != static_cast<ssize_t>(key.size())) return fail("the file does not hold a key");
  return key;
}

// The key appears under its name whole or not at all, and never replaces another: a second instance that starts
// at the same moment takes the first one's.
Result<Key> make_key(const fs::path& path) {
  std::error_code ignored;
  // Only a folder made here gets its rights narrowed. Errors can be ignored, because opening the
  // draft fails if the folder is not there.
  if (fs::create_directories(path.parent_path(), ignored)) {
    fs::permissions(path.parent_path(), fs::perms::owner_all, ignored);
  }
  Key key;
  if (getentropy(key.data(), key.size()) != 0) return std::unexpected(system_error(errno));
  // The process number keeps the drafts of two instances apart.
  const fs::path draft = path.native() + "." + std::to_string(getpid()) + ".new";
  const FileDescriptor file(open(draft.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!file) return std::unexpected(system_error(errno));
  // Synced before the name is given, so that a crash can't leave the final name on a file without
  // its bytes.
  const bool written =
      write(file.get(), key.data(), key.size()) == static_cast<ssize_t>(key.size()) && fsync(file.get()) == 0;
  // link fails with EEXIST where rename would replace the other instance's key.
  const bool placed = written && link(draft.c_str(), path.c_str()) == 0;
  // Kept now, since unlink may overwrite errno.
  const int problem = errno;
  unlink(draft.c_str());
  if (placed || problem == EEXIST) return read_key(path);
  return std::unexpected(system_error(problem));
}

// Only sealing passes true: a new key could not open a text sealed with an old one.
Result<Key> the_key(bool make) {
  const fs::path path = key_path();
  std::error_code ignored;
  if (make && !fs::exists(path, ignored)) return make_key(path);
  return read_key(path);
}

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

std::optional<Bytes> encrypt(const Key& key, std::string_view secret) {
  // Nonce, ciphertext and tag in one piece: a secret of 5 bytes gives 12 + 5 + 16 = 33 bytes, so
  // 66 digits after the mark.
  Bytes out(nonce_size + secret.size() + tag_size);
  if (getentropy(out.data(), nonce_size) != 0) return {};
  const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  int length = 0;
  // The order is fixed: key and nonce, then the authenticated text (no output buffer), then the
  // secret. The tag exists only after the final step.
  const bool done =
      cipher && EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), out.data()) == 1 &&
      EVP_EncryptUpdate(cipher.get(), nullptr, &length, reinterpret_cast<const uint8_t*>(bound_to.data()),
                        static_cast<int>(bound_to.size())) == 1 &&
      EVP_EncryptUpdate(cipher.get(), out.data() + nonce_size, &length,
                        reinterpret_cast<const uint8_t*>(secret.data()), static_cast<int>(secret.size())) == 1 &&
      EVP_EncryptFinal_ex(cipher.get(), out.data() + nonce_size + length, &length) == 1 &&
      EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tag_size, out.data() + nonce_size + secret.size()) == 1;
  if (!done) return {};
  return out;
}

std::optional<std::string> decrypt(const Key& key, Bytes sealed) {
  // Without this the subtraction below would wrap round to a huge size.
  if (sealed.size() < nonce_size + tag_size) return {};
  const size_t size = sealed.size() - nonce_size - tag_size;
  std::string secret(size, '\0');
  const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  int length = 0;
  auto* out = reinterpret_cast<uint8_t*>(secret.data());
  // The final step compares the tag and fails if key, nonce, ciphertext or bound_to differ. The
  // text decrypted before it is unproven, so it is returned only afterwards.
  const bool done =
      cipher && EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), sealed.data()) == 1 &&
      EVP_DecryptUpdate(cipher.get(), nullptr, &length, reinterpret_cast<const uint8_t*>(bound_to.data()),
                        static_cast<int>(bound_to.size())) == 1 &&
      EVP_DecryptUpdate(cipher.get(), out, &length, sealed.data() + nonce_size, static_cast<int>(size)) == 1 &&
      EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tag_size, sealed.data() + nonce_size + size) == 1 &&
      EVP_DecryptFinal_ex(cipher.get(), out + length, &length) == 1;
  if (!done) return {};
  return secret;
}

}  // namespace

std::string seal_secret(std::string_view secret) {
  // An empty secret is never sealed, so an empty result of unsealing a marked text means failure.
  if (secret.empty()) return {};
  const auto key = the_key(true);
  if (!key) {
    log_error("zuno::secrets", "cannot seal a secret: {}: {}", key_path().native(), key.error().full());
    return {};
  }
  const auto sealed = encrypt(*key, secret);
  if (!sealed) {
    log_error("zuno::secrets", "cannot seal a secret");
    return {};
  }
  return fmt::format("{}{:02x}", prefix, fmt::join(*sealed, ""));
}

std::string unseal_secret(std::string_view stored) {
  if (!stored.starts_with(prefix)) return std::string(stored);
  const auto sealed = from_hex(stored.substr(prefix.size()));
  if (!sealed) return {};
  const auto key = the_key(false);
  if (!key) return {};
  auto secret = decrypt(*key, *sealed);
  if (!secret || !is_valid_utf8(*secret)) return {};
  return std::move(*secret);
}

bool is_secret_lost(std::string_view stored) { return !stored.empty() && unseal_secret(stored).empty(); }

}  // namespace zuno
