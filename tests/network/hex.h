/*
 * Turns hexadecimal text into bytes and back, so that tests can write packets in a readable form.
 */
#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>

#include "base/strings.h"
#include "network/bytes.h"

namespace zuno {

// Bytes written as hexadecimal digits; blanks separate what belongs together.
inline Bytes from_hex(std::string_view text) {
  Bytes bytes;
  // Below zero means that the next digit begins a byte. Blanks do not reset it, so "4 f" gives the
  // single byte 0x4f.
  int high = -1;
  for (char digit : text) {
    if (digit == ' ') continue;
    if (high < 0) {
      high = hex_value(digit);
    } else {
      bytes.push_back(static_cast<uint8_t>(high * 16 + hex_value(digit)));
      high = -1;
    }
  }
  return bytes;
}

inline std::string to_hex(ByteView bytes) {
  std::string text;
  for (uint8_t byte : bytes) text += fmt::format("{:02x}", byte);
  return text;
}

}  // namespace zuno
