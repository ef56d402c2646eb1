/*
 * Decodes hexadecimal text pair by pair and discards everything at the first wrong digit.
 */
#include "base/hex.h"

#include "base/strings.h"

namespace zuno {

std::optional<std::vector<uint8_t>> from_hex(std::string_view text) {
  // Makes sure text[i + 1] exists below. Empty text passes and gives an empty vector.
  if (text.size() % 2 != 0) return {};
  std::vector<uint8_t> bytes;
  bytes.reserve(text.size() / 2);
  for (size_t i = 0; i < text.size(); i += 2) {
    const int high = hex_value(text[i]), low = hex_value(text[i + 1]);
    if (high < 0 || low < 0) return {};
    bytes.push_back(static_cast<uint8_t>(high << 4 | low));
  }
  return bytes;
}

}  // namespace zuno
