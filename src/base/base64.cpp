/*
 * Turns bytes into padded Base64 text and back. The encoder takes three bytes at a time, the
 * decoder gathers six bits per character and has no way to report an error.
 */
#include "base/base64.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace zuno {

namespace {

constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr uint8_t no_digit = 64;

constexpr std::array<uint8_t, 256> digits = [] {
  std::array<uint8_t, 256> all;
  all.fill(no_digit);
  for (uint8_t i = 0; i < 64; ++i) all[static_cast<uint8_t>(letters[i])] = i;
  return all;
}();

}  // namespace

std::string encode_base64(std::string_view bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (size_t at = 0; at < bytes.size(); at += 3) {
    const size_t rest = std::min<size_t>(3, bytes.size() - at);
    uint32_t group = 0;
    for (size_t i = 0; i < 3; ++i) group = group << 8 | (i < rest ? static_cast<uint8_t>(bytes[at + i]) : 0);
    // With `rest` bytes in the group, rest + 1 letters carry data: the single byte "M" becomes
    // "TQ==".
    for (size_t i = 0; i < 4; ++i) text += i <= rest ? letters[group >> (18 - 6 * i) & 63] : '=';
  }
  return text;
}

std::string decode_base64(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3 + 3);
  uint32_t bits = 0;
  int count = 0;
  for (char each : text) {
    const uint8_t digit = digits[static_cast<uint8_t>(each)];
    if (digit == no_digit) continue;
    // At most 6 bits are left over from before, so `count` reaches 12 at most; older bits above
    // them are masked off below. What remains at the end, fewer than 8 bits, is dropped.
    bits = bits << 6 | digit;
    count += 6;
    if (count < 8) continue;
    count -= 8;
    bytes += static_cast<char>(bits >> count & 0xff);
  }
  return bytes;
}

}  // namespace zuno
