#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/result.h"

namespace zuno {

// As 64 lower-case hexadecimal digits. Reads the file piece by piece.
Result<std::string> sha256_of_file(const std::filesystem::path& file);

// Whether an Ed25519 signature of 64 bytes was made over exactly this message by the owner of the key, of which
// `public_key` is the public half (32 bytes). A key that is none verifies nothing.
bool is_signed_by(std::string_view public_key, std::string_view signature, std::string_view message);

}  // namespace zuno
