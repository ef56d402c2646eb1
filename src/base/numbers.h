#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace zuno {

// Numbers as people, files and other programs write them: white space around them doesn't count, and one "+" may stand
// before. None for everything else.

std::optional<uint64_t> read_unsigned(std::string_view text, uint64_t largest = UINT32_MAX);
// Also "1e2", "inf" and "nan": the caller sets the limits.
std::optional<double> read_decimal(std::string_view text);

}  // namespace zuno
