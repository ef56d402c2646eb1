/*
 * Encrypts and decrypts through one OpenSSL routine, run, which takes the direction as a flag,
 * while the two public functions add their own error texts.
 */
#include "network/aes_cbc.h"

#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>

namespace zuno {

namespace {

// Reports the oldest queued error and clears the rest, so that a later failure on this thread does
// not show a stale one.
std::string last_problem() {
  char text[256] = {};
  ERR_error_string_n(ERR_get_error(), text, sizeof text);
  ERR_clear_error();
  return text;
}

Result<Bytes> run(bool encrypting, const AesBlock& key, const AesBlock& iv, ByteView data) {
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  // Padding adds 1 to 16 bytes: 32 bytes become 48 when encrypted. The surplus is cut off below.
  Bytes out(data.size() + 16);
  int done = 0, rest = 0;
  const bool good = context && EVP_CipherInit_ex(context.get(), EVP_aes_128_cbc(), nullptr, key.data(), iv.data(), encrypting) &&
                    EVP_CipherUpdate(context.get(), out.data(), &done, data.data(), static_cast<int>(data.size())) &&
                    EVP_CipherFinal_ex(context.get(), out.data() + done, &rest);
  if (!good) return fail(last_problem());
  out.resize(static_cast<size_t>(done + rest));
  return out;
}

}  // namespace

Result<Bytes> decrypt_aes_cbc(const AesBlock& key, const AesBlock& iv, ByteView data) {
  if (data.empty() || data.size() % 16 != 0) return fail(fmt::format("encrypted segment size {} is not a multiple of 16", data.size()));
  auto plain = run(false, key, iv, data);
  if (!plain) return fail(fmt::format("AES-128 decrypt (wrong key?): {}", plain.error().text));
  return plain;
}

Result<Bytes> encrypt_aes_cbc(const AesBlock& key, const AesBlock& iv, ByteView data) {
  auto encrypted = run(true, key, iv, data);
  if (!encrypted) return fail(fmt::format("AES-128 encrypt: {}", encrypted.error().text));
  return encrypted;
}

}  // namespace zuno
