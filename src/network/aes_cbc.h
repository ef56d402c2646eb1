#pragma once

#include <array>

#include "base/result.h"
#include "network/bytes.h"

namespace zuno {

// AES-128 in CBC mode with padding, for whole buffers: how segments of web streams are encrypted.
using AesBlock = std::array<uint8_t, 16>;
Result<Bytes> decrypt_aes_cbc(const AesBlock& key, const AesBlock& iv, ByteView data);
Result<Bytes> encrypt_aes_cbc(const AesBlock& key, const AesBlock& iv, ByteView data);

}  // namespace zuno
