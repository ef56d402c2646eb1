#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace zuno {

// Two hexadecimal digits a byte; nothing when there is anything else.
std::optional<std::vector<uint8_t>> from_hex(std::string_view text);

}  // namespace zuno
