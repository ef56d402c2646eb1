/*
 * Computes the SHA-256 of a file as text, and checks Ed25519 signatures, both through OpenSSL. The
 * file is read piece by piece, so its size does not matter for memory, while a signed message has
 * to be there whole.
 */
#include "platform/signatures.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <array>
#include <fstream>
#include <memory>

namespace zuno {

namespace {
const uint8_t* bytes_of(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }
using Digest = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;
}  // namespace

Result<std::string> sha256_of_file(const std::filesystem::path& file) {
  std::ifstream in(file, std::ios::binary);
  const Digest digest(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  if (!in || !digest || EVP_DigestInit_ex(digest.get(), EVP_sha256(), nullptr) != 1) return fail(file.string());
  for (std::array<char, 64 << 10> piece; in;) {
    // The last read falls short and ends the loop, yet its bytes count: 100000 bytes come as 65536
    // and 34464.
    in.read(piece.data(), piece.size());
    EVP_DigestUpdate(digest.get(), piece.data(), static_cast<size_t>(in.gcount()));
  }
  std::array<uint8_t, EVP_MAX_MD_SIZE> sum;
  unsigned size = 0;
  // Reaching the end also sets the stream's fail flag, so only bad() tells a read error.
  if (in.bad() || EVP_DigestFinal_ex(digest.get(), sum.data(), &size) != 1) return fail(file.string());
  std::string text;
  for (unsigned i = 0; i < size; ++i) text += fmt::format("{:02x}", sum[i]);
  return text;
}

bool is_signed_by(std::string_view public_key, std::string_view signature, std::string_view message) {
  // The raw sizes of an Ed25519 key and signature.
  if (public_key.size() != 32 || signature.size() != 64) return false;
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, bytes_of(public_key), public_key.size()), EVP_PKEY_free);
  const Digest check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  // No digest is named, because Ed25519 does its own hashing. Only 1 means a match; errors can be
  // negative.
  return key && check && EVP_DigestVerifyInit(check.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
         EVP_DigestVerify(check.get(), bytes_of(signature), signature.size(), bytes_of(message), message.size()) == 1;
}

}  // namespace zuno
