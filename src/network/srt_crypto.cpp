/*
 * Makes, locks and opens the stream keys of an SRT connection and runs its packets through
 * OpenSSL's AES-CTR or AES-GCM. A sender's key starts as random bytes and is wrapped into the key
 * message; a receiver unwraps such a message and stores the keys it names. Packets in both
 * directions then go through apply, which picks the key by the packet's header, so a key must have
 * been made or taken before the first packet. Whether the peer computes AES-GCM the older way has
 * to be set before that too.
 */
#include "network/srt_crypto.h"

#include <openssl/evp.h>
#include <sys/random.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "base/text.h"

namespace zuno {

namespace {

// The key message: 12 20 29 and which keys it holds, four zero bytes, cipher, authentication, transport stream over
// SRT, the lengths of salt and key in words, the salt, the locked keys with 8 bytes that prove the passphrase.
constexpr size_t lengths_at = 14, salt_at = 16, keys_at = 32, proof_size = 8;
constexpr uint8_t cipher_ctr = 2, cipher_gcm = 4;
constexpr size_t tag_size = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

Result<> random_bytes(std::span<uint8_t> out) {
  if (getentropy(out.data(), out.size()) != 0) return std::unexpected(system_error(errno));
  return {};
}

// A length other than 16 or 24 falls through to the 32-byte cipher, so it must be checked earlier;
// create and take_key_message do that before they store one.
const EVP_CIPHER* by_length(int length, const EVP_CIPHER* k16, const EVP_CIPHER* k24, const EVP_CIPHER* k32) {
  return length == 16 ? k16 : length == 24 ? k24 : k32;
}

// The stream keys locked, or opened again (RFC 3394), with a key made of the passphrase.
Result<Bytes> wrap(bool locking, std::string_view passphrase, ByteView salt, int key_length, ByteView keys) {
  // PBKDF2 fills only the first key_length bytes, from the last 8 bytes of the salt in 2048
  // rounds. Both ends must use the same values, or the keys do not open.
  std::array<uint8_t, 32> lock{};
  const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  // Locking adds 8 bytes and opening takes them away: a 16-byte key becomes 24 bytes and comes
  // back as 16. The room is enough for both, and the resize below cuts it to what was written.
  Bytes out(keys.size() + proof_size + 8);
  int size = 0;
  // The chain stops at the first failure. The wrap flag must be set before the init, which
  // otherwise refuses wrap ciphers; setting it returns nothing, hence the true after the comma.
  // When opening, the update fails if the 8 proof bytes do not match, which is how a wrong
  // passphrase shows.
  const bool done =
      cipher &&
      PKCS5_PBKDF2_HMAC_SHA1(passphrase.data(), static_cast<int>(passphrase.size()), salt.data() + 8, 8, 2048,
                             key_length, lock.data()) == 1 &&
      (EVP_CIPHER_CTX_set_flags(cipher.get(), EVP_CIPHER_CTX_FLAG_WRAP_ALLOW), true) &&
      EVP_CipherInit_ex(cipher.get(), by_length(key_length, EVP_aes_128_wrap(), EVP_aes_192_wrap(), EVP_aes_256_wrap()),
                        nullptr, lock.data(), nullptr, locking) == 1 &&
      EVP_CipherUpdate(cipher.get(), out.data(), &size, keys.data(), static_cast<int>(keys.size())) == 1;
  if (!done) return fail(tr("wrong SRT passphrase", "sai mật khẩu SRT"));
  out.resize(static_cast<size_t>(size));
  return out;
}

}  // namespace

Result<> check_srt_passphrase(std::string_view passphrase) {
  if (passphrase.size() >= 10 && passphrase.size() <= 79) return {};
  return fail(tr("the SRT passphrase must be 10 to 79 characters", "mật khẩu SRT phải dài từ 10 đến 79 ký tự"));
}

Result<SrtCrypto> SrtCrypto::create(std::string_view passphrase, int key_length, bool gcm) {
  TRY(check_srt_passphrase(passphrase));
  if (key_length != 16 && key_length != 24 && key_length != 32) {
    return fail(tr("SRT key length must be 16, 24 or 32 bytes", "độ dài khóa SRT phải là 16, 24 hoặc 32 byte"));
  }
  SrtCrypto crypto;
  crypto.key_length_ = key_length;
  crypto.gcm_ = gcm;
  // Only the even slot is filled, in step with the 0x01 in the message below and with key().
  StreamKey& even = crypto.keys_[0].emplace();
  TRY(random_bytes(std::span(even.key).first(static_cast<size_t>(key_length))));
  TRY(random_bytes(even.salt));

  // These 15 bytes end with the salt's length, 4 words. The key's length follows at offset 15 as
  // 4, 6 or 8 words, so the salt starts at 16, where take_key_message reads it.
  crypto.message_ = {0x12, 0x20, 0x29, 0x01, 0, 0, 0, 0, gcm ? cipher_gcm : cipher_ctr, gcm, 2, 0, 0, 0, 4};
  crypto.message_.push_back(static_cast<uint8_t>(key_length / 4));
  append(crypto.message_, even.salt);
  append(crypto.message_,
         TRY(wrap(true, passphrase, even.salt, key_length, ByteView(even.key).first(static_cast<size_t>(key_length)))));
  return crypto;
}

Result<SrtCrypto> SrtCrypto::open(std::string_view passphrase, ByteView key_message) {
  TRY(check_srt_passphrase(passphrase));
  SrtCrypto crypto;
  TRY(crypto.take_key_message(passphrase, key_message));
  return crypto;
}

Result<> SrtCrypto::take_key_message(std::string_view passphrase, ByteView message) {
  const auto damaged = [] { return fail(tr("the SRT key message is damaged", "thông điệp khóa SRT bị hỏng")); };
  if (message.size() < keys_at || message[0] != 0x12 || u16_at(message, 1) != 0x2029) return damaged();
  const uint8_t which = message[3] & 3, cipher = message[8];
  const size_t length = size_t{message[lengths_at + 1]} * 4, count = which == 3 ? 2 : 1;
  // The size must fit exactly: one 16-byte key makes 32 + 8 + 16 = 56 bytes, two 32-byte keys make
  // 32 + 8 + 64 = 104.
  const bool fits = message[lengths_at] == 4 && (length == 16 || length == 24 || length == 32) && which != 0 &&
                    message.size() == keys_at + proof_size + count * length;
  if (!fits || (cipher != cipher_ctr && cipher != cipher_gcm)) return damaged();

  // The members change only after the keys have opened, so a message that fails leaves the present
  // keys in use.
  StreamKey next;
  std::ranges::copy(message.subspan(salt_at, next.salt.size()), next.salt.begin());
  const Bytes keys = TRY(wrap(false, passphrase, next.salt, static_cast<int>(length), message.subspan(keys_at)));
  if (keys.size() != count * length) return damaged();
  ByteView rest = keys;
  // Bit 1 stands for the even key and bit 2 for the odd one. When both come, the even one lies
  // first, and they share the salt.
  for (int i = 0; i < 2; ++i) {
    if (!(which & (1 << i))) continue;
    std::ranges::copy(rest.first(length), next.key.begin());
    keys_[i] = next;
    rest = rest.subspan(length);
  }
  key_length_ = static_cast<int>(length);
  gcm_ = cipher == cipher_gcm;
  message_.assign(message.begin(), message.end());
  return {};
}

Result<> SrtCrypto::encrypt(Bytes& packet) const {
  // A failure returns here, before the packet is touched.
  const Bytes payload = TRY(apply(true, packet));
  packet.resize(srt_header_size);
  append(packet, payload);
  return {};
}

Result<Bytes> SrtCrypto::decrypt(ByteView packet) const { return apply(false, packet); }

Result<Bytes> SrtCrypto::apply(bool encrypting, ByteView packet) const {
  const auto header = read_srt_data_header(packet);
  if (!header || !key_of(header->key)) return fail("no key for this packet");
  const StreamKey& stream = *key_of(header->key);
  ByteView in = packet.subspan(srt_header_size);
  if (gcm_ && !encrypting && in.size() < tag_size) return fail("a packet is cut off");
  const ByteView tag = gcm_ && !encrypting ? in.last(tag_size) : ByteView();
  in = in.first(in.size() - tag.size());

  // AES-CTR: 14 bytes of salt with the packet's number in the last four of them, then the counter.
  // AES-GCM: 12 bytes of salt with the number in the last four.
  const bool newer_gcm = gcm_ && !older_gcm_;
  // The number goes in high byte first: 0x01020304 is XORed as 01 02 03 04 into bytes 10 to 13 for
  // AES-CTR, or 8 to 11 for the newer AES-GCM.
  std::array<uint8_t, 16> start = stream.salt;
  start[14] = start[15] = 0;
  for (size_t i = 0; i < 4; ++i) {
    start[(newer_gcm ? 8 : 10) + i] ^= static_cast<uint8_t>(header->number >> (24 - 8 * i));
  }

  const EVP_CIPHER* kind = gcm_ ? by_length(key_length_, EVP_aes_128_gcm(), EVP_aes_192_gcm(), EVP_aes_256_gcm())
                                : by_length(key_length_, EVP_aes_128_ctr(), EVP_aes_192_ctr(), EVP_aes_256_ctr());
  const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  int size = 0;
  bool good =
      cipher && EVP_CipherInit_ex(cipher.get(), kind, nullptr, stream.key.data(), start.data(), encrypting) == 1;
  if (gcm_) {
    // The header as it was first sent is authenticated along.
    std::array<uint8_t, srt_header_size> sent;
    std::ranges::copy(packet.first(srt_header_size), sent.begin());
    // Clears the bit that mark_srt_repeat sets, so a packet that is sent again still matches the
    // tag of its first sending.
    sent[4] &= 0xFB;
    if (older_gcm_) {
      for (size_t i = 0; i < sent.size(); i += 4) std::reverse(sent.begin() + i, sent.begin() + i + 4);
    }
    // With no output buffer the bytes are authenticated but not encrypted; this has to come before
    // the payload.
    good = good && EVP_CipherUpdate(cipher.get(), nullptr, &size, sent.data(), sent.size()) == 1;
  }
  Bytes out(in.size() + (gcm_ && encrypting ? tag_size : 0));
  good = good && EVP_CipherUpdate(cipher.get(), out.data(), &size, in.data(), static_cast<int>(in.size())) == 1;
  // The expected tag must be set before the final call, which compares it. The opened bytes are
  // returned only if that call succeeds.
  if (!tag.empty()) {
    good = good &&
           EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tag_size, const_cast<uint8_t*>(tag.data())) == 1;
  }
  std::array<uint8_t, 16> nothing;  // both ciphers leave nothing for the end
  good = good && EVP_CipherFinal_ex(cipher.get(), nothing.data(), &size) == 1;
  if (gcm_ && encrypting) {
    good = good && EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tag_size, out.data() + in.size()) == 1;
  }
  if (!good) return fail(encrypting ? "a packet cannot be encrypted" : "a packet does not open with this key");
  return out;
}

}  // namespace zuno
