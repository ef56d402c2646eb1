#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zuno {

// The text of bytes in a character set, by any of its names ("windows-1252"). None when it is not known, or when the
// bytes are none of it.
std::optional<std::string> utf8_from(const std::string& charset, std::string_view bytes);

}  // namespace zuno
