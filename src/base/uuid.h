#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace zuno {

// The identifier of a cue and of every reference to one.
struct Uuid {
  std::array<uint8_t, 16> bytes{};

  auto operator<=>(const Uuid&) const = default;
  // 36 characters, lower case, with hyphens.
  std::string text() const;
};

// A random identifier (version 4). Fails only when the system has no random bytes.
Result<Uuid> new_uuid();

// 32 hexadecimal digits, the hyphenated form, that form in braces or after "urn:uuid:"; either case.
// The reason of a failure begins "UUID parsing failed: ".
Result<Uuid> parse_uuid(std::string_view text);

}  // namespace zuno
