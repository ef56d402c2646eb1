#pragma once

#include <string>
#include <string_view>

namespace zuno {

std::string encode_base64(std::string_view bytes);
// Forgiving: what is no Base64 character is passed over.
std::string decode_base64(std::string_view text);

}  // namespace zuno
