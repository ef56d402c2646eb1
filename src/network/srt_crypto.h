#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "base/result.h"
#include "network/srt_protocol.h"

namespace zuno {

// The encryption of an SRT stream. The sender makes a random stream key and hands it over in a key message, locked with
// the passphrase; the receiver opens that and takes further ones while the stream runs, since senders change their key.
// One thread at a time.
class SrtCrypto {
 public:
  // The sender's: `key_length` 16, 24 or 32 bytes, AES-GCM or AES-CTR.
  static Result<SrtCrypto> create(std::string_view passphrase, int key_length, bool gcm);
  // The receiver's, from the content of a KeyRequest. An error when the passphrase is another one or the message is
  // damaged.
  static Result<SrtCrypto> open(std::string_view passphrase, ByteView key_message);

  // The content of the KeyRequest; the receiver returns it unchanged as its KeyResponse.
  const Bytes& key_message() const { return message_; }
  // A key message that came during the connection; keys that it does not name stay.
  Result<> take_key_message(std::string_view passphrase, ByteView key_message);

  int key_length() const { return key_length_; }
  bool gcm() const { return gcm_; }
  // Peers below version 1.5.4 compute AES-GCM in another way.
  void use_older_gcm(bool older) { older_gcm_ = older; }

  SrtKey key() const { return SrtKey::Even; }  // what `encrypt` uses
  // A packet whose header names the key; its payload is encrypted in place, with AES-GCM 16 bytes longer.
  Result<> encrypt(Bytes& packet) const;
  // The payload of a packet. An error when it is damaged (only AES-GCM notices) or its key is not known.
  Result<Bytes> decrypt(ByteView packet) const;

 private:
  using Key = std::array<uint8_t, 32>;
  using Salt = std::array<uint8_t, 16>;
  struct StreamKey {
    Key key{};
    Salt salt{};  // a new key may come with a salt of its own
  };

  const std::optional<StreamKey>& key_of(SrtKey key) const { return keys_[key == SrtKey::Odd]; }
  Result<Bytes> apply(bool encrypting, ByteView packet) const;

  std::array<std::optional<StreamKey>, 2> keys_;  // even, odd
  int key_length_ = 16;
  bool gcm_ = false, older_gcm_ = false;
  Bytes message_;
};

Result<> check_srt_passphrase(std::string_view passphrase);

}  // namespace zuno
