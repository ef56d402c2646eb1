/*
 * Cleans, converts and takes apart UTF-8 text, with ICU doing the decoding. Bytes are decoded one
 * code point at a time where characters matter, and ICU answers a negative number for an invalid
 * sequence, which each caller handles in its own way: trimming stops there, repair replaces it,
 * validation fails. Functions that answer a string_view point into the caller's text, so that text
 * must outlive the answer. Nothing here keeps state between calls.
 */
#include "base/strings.h"

#include <fmt/format.h>
#include <unicode/ustring.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <iterator>

namespace zuno {

namespace {

bool is_white_space(char32_t c) {
  return (c >= 9 && c <= 13) || c == ' ' || c == 0x85 || c == 0xA0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200A) ||
         c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

// The macro checks nothing, so `c` must be a real code point; valid_utf8 puts U+FFFD in place of a
// negative one first.
void append_utf8(std::string& out, UChar32 c) {
  uint8_t bytes[U8_MAX_LENGTH];
  int32_t length = 0;
  U8_APPEND_UNSAFE(bytes, length, c);
  out.append(reinterpret_cast<const char*>(bytes), static_cast<size_t>(length));
}

}  // namespace

std::string_view trimmed(std::string_view text) {
  const char* bytes = text.data();
  int32_t start = 0, end = static_cast<int32_t>(text.size());
  while (start < end) {
    // Decoding moves a copy of the position, so `start` passes a character only once it has proved
    // to be white space. An invalid sequence counts as text and ends the trimming.
    int32_t next = start;
    UChar32 c;
    U8_NEXT(bytes, next, end, c);
    if (c < 0 || !is_white_space(static_cast<char32_t>(c))) break;
    start = next;
  }
  // Walks backwards no further than `start`, so a text of nothing but white space ends as an empty
  // view.
  while (end > start) {
    int32_t previous = end;
    UChar32 c;
    U8_PREV(bytes, start, previous, c);
    if (c < 0 || !is_white_space(static_cast<char32_t>(c))) break;
    end = previous;
  }
  return text.substr(static_cast<size_t>(start), static_cast<size_t>(end - start));
}

std::string utf8_from_utf16(std::string_view bytes, bool little_endian) {
  // An odd last byte makes no unit and is dropped.
  std::u16string units(bytes.size() / 2, u'\0');
  for (size_t i = 0; i < units.size(); ++i) {
    const auto first = static_cast<uint8_t>(bytes[2 * i]), second = static_cast<uint8_t>(bytes[2 * i + 1]);
    // Bytes AC 20 in little-endian order give 0xAC | 0x20 << 8 = 0x20AC, the euro sign.
    units[i] = static_cast<char16_t>(little_endian ? first | second << 8 : first << 8 | second);
  }
  if (units.starts_with(u'\uFEFF')) units.erase(0, 1);
  // One unit becomes at most three bytes, and a pair of units four, so three for each unit is
  // always enough; the last one is for the terminating zero.
  std::string text(units.size() * 3 + 1, '\0');
  int32_t length = 0;
  UErrorCode status = U_ZERO_ERROR;
  u_strToUTF8WithSub(text.data(), static_cast<int32_t>(text.size()), &length, units.data(),
                     static_cast<int32_t>(units.size()), 0xFFFD, nullptr, &status);
  text.resize(U_SUCCESS(status) ? static_cast<size_t>(length) : 0);
  return text;
}

std::string lower_ascii(std::string_view text) {
  std::string out(text);
  for (char& c : out) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return out;
}

std::string lower_case(std::string_view text) {
  UErrorCode status = U_ZERO_ERROR;
  // A byte of UTF-8 never gives more than one UTF-16 unit, so the byte count is room enough.
  std::u16string wide(text.size() + 1, u'\0');
  int32_t length = 0;
  u_strFromUTF8WithSub(wide.data(), static_cast<int32_t>(wide.size()), &length, text.data(),
                       static_cast<int32_t>(text.size()), 0xFFFD, nullptr, &status);
  if (U_FAILURE(status)) return lower_ascii(text);
  // Lower-casing may lengthen a text, never beyond three times.
  std::u16string lowered(static_cast<size_t>(length) * 3 + 1, u'\0');
  int32_t lowered_length =
      u_strToLower(lowered.data(), static_cast<int32_t>(lowered.size()), wide.data(), length, "", &status);
  std::string out(static_cast<size_t>(lowered_length) * 3 + 1, '\0');
  int32_t out_length = 0;
  // ICU functions do nothing when `status` already holds a failure, so the one check below also
  // covers the lower-casing. Any failure falls back to changing A to Z only.
  u_strToUTF8(out.data(), static_cast<int32_t>(out.size()), &out_length, lowered.data(), lowered_length, &status);
  if (U_FAILURE(status)) return lower_ascii(text);
  out.resize(static_cast<size_t>(out_length));
  return out;
}

std::string valid_utf8(std::string_view bytes) {
  std::string out;
  out.reserve(bytes.size());
  const auto length = static_cast<int32_t>(bytes.size());
  for (int32_t at = 0; at < length;) {
    UChar32 c;
    U8_NEXT(bytes.data(), at, length, c);
    // U+FFFD takes three bytes, so the result can outgrow what was reserved.
    append_utf8(out, c < 0 ? 0xFFFD : c);
  }
  return out;
}

bool is_valid_utf8(std::string_view bytes) {
  const size_t size = bytes.size();
  size_t at = 0;
  while (at < size) {
    uint64_t eight;  // most text is ASCII: eight bytes at a time
    while (at + 8 <= size && (std::memcpy(&eight, bytes.data() + at, 8), (eight & 0x8080808080808080) == 0)) at += 8;
    // A block with a byte above 127 is decoded by character, then the quick loop resumes. The
    // decoder's limit is `size`, not `end`: a character that crosses the block's edge is read
    // whole, and `at` may then stand past `end`.
    const size_t end = std::min(at + 8, size);
    while (at < end) {
      size_t next = at;
      UChar32 c;
      U8_NEXT(bytes.data(), next, size, c);
      if (c < 0) return false;
      at = next;
    }
  }
  return true;
}

void replace_all(std::string& text, std::string_view token, std::string_view value) {
  // The search goes on behind the inserted value, so a value that contains the token is not
  // replaced again: "a" to "aa" turns "aba" into "aabaa" and ends. The token must not be empty,
  // since an empty one is found at every position.
  for (size_t at = 0; (at = text.find(token, at)) != std::string::npos; at += value.size()) {
    text.replace(at, token.size(), value);
  }
}

// Works on bytes, not characters: a blank becomes "%20", and a letter of two UTF-8 bytes becomes
// two groups.
std::string percent_encoded(std::string_view text) {
  std::string out;
  for (unsigned char c : text) {
    const bool plain = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
                       std::string_view("/-_.~").find(static_cast<char>(c)) != std::string_view::npos;
    plain ? void(out += static_cast<char>(c)) : void(fmt::format_to(std::back_inserter(out), "%{:02X}", c));
  }
  return out;
}

int hex_value(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
  if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
  return -1;
}

std::string_view path_file_name(std::string_view path) {
  size_t slash = path.find_last_of("/\\");
  // A path that ends in a separator has an empty last component.
  return slash == std::string_view::npos ? path : path.substr(slash + 1);
}

std::string_view path_stem(std::string_view path) {
  std::string_view name = path_file_name(path);
  std::string_view extension = path_extension(name);
  // A null pointer means no extension, while a name that ends in a dot has an empty one that is
  // not null. So "a." gives "a", "a.tar.gz" gives "a.tar" and ".profile" stays whole.
  return extension.data() ? name.substr(0, name.size() - extension.size() - 1) : name;
}

std::string_view path_extension(std::string_view path) {
  std::string_view name = path_file_name(path);
  size_t dot = name.rfind('.');
  // The last dot of ".." is not its first character, so it needs a test of its own to count as a
  // name without extension.
  if (name == ".." || dot == std::string_view::npos || dot == 0) return {};
  return name.substr(dot + 1);
}

}  // namespace zuno
