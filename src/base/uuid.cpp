/*
 * Makes, writes and reads 16-byte identifiers. Writing and reading share one rule for where
 * hyphens stand, giving groups of 8, 4, 4, 4 and 12 digits.
 */
#include "base/uuid.h"

#include <sys/random.h>

#include <cerrno>

#include "base/strings.h"

namespace zuno {

namespace {
constexpr char hex_digits[] = "0123456789abcdef";

bool hyphen_before(size_t byte) { return byte == 4 || byte == 6 || byte == 8 || byte == 10; }
}  // namespace

std::string Uuid::text() const {
  std::string out;
  out.reserve(36);
  for (size_t i = 0; i < bytes.size(); ++i) {
    if (hyphen_before(i)) out += '-';
    out += hex_digits[bytes[i] >> 4];
    out += hex_digits[bytes[i] & 15];
  }
  return out;
}

Result<Uuid> new_uuid() {
  Uuid id;
  if (getentropy(id.bytes.data(), id.bytes.size()) != 0) return std::unexpected(system_error(errno));
  // The high half of byte 6 becomes the version, the top two bits of byte 8 the variant: a random
  // 0xE7 turns into 0x47 in the first place and 0xA7 in the second.
  id.bytes[6] = static_cast<uint8_t>((id.bytes[6] & 0x0f) | 0x40);
  id.bytes[8] = static_cast<uint8_t>((id.bytes[8] & 0x3f) | 0x80);
  return id;
}

Result<Uuid> parse_uuid(std::string_view text) {
  std::string_view rest = text;
  // 45 is the prefix of 9 and the 36 characters of the hyphenated form; 38 below is that form with
  // two braces. 32 bare digits are not accepted inside either.
  if (rest.size() == 45 && rest.starts_with("urn:uuid:")) rest.remove_prefix(9);
  if (rest.size() == 38 && rest.front() == '{' && rest.back() == '}') rest = rest.substr(1, 36);
  const bool hyphens = rest.size() == 36;
  if (!hyphens && rest.size() != 32) {
    return fail("UUID parsing failed: invalid length: found " + std::to_string(text.size()));
  }
  Uuid id;
  size_t at = 0;
  for (size_t i = 0; i < id.bytes.size(); ++i) {
    // `at` moves past the hyphen within the test, so the message counts from one: a wrong
    // character at index 8 is reported at 9. Positions count from behind a prefix or brace.
    if (hyphens && hyphen_before(i) && rest[at++] != '-') {
      return fail("UUID parsing failed: invalid group separator at " + std::to_string(at));
    }
    // Two digits for each of 16 bytes, and four hyphens in the long form, add up to the length
    // checked above, so no read goes past the end.
    int high = hex_value(rest[at]), low = hex_value(rest[at + 1]);
    if (high < 0 || low < 0) {
      return fail("UUID parsing failed: invalid character at " + std::to_string(high < 0 ? at + 1 : at + 2));
    }
    id.bytes[i] = static_cast<uint8_t>(high << 4 | low);
    at += 2;
  }
  return id;
}

}  // namespace zuno
