/*
 * Turns trimmed text into numbers with from_chars, which ignores the locale; the whole text must
 * be used up, or there is no result.
 */
#include "base/numbers.h"

#include <charconv>
#include <limits>

#include "base/strings.h"

namespace zuno {

std::optional<uint64_t> read_unsigned(std::string_view text, uint64_t largest) {
  std::string_view digits = trimmed(text);
  // from_chars itself refuses a plus sign; for an unsigned number it refuses a minus too, so "-1"
  // gives none.
  if (digits.starts_with('+')) digits.remove_prefix(1);
  uint64_t number = 0;
  const char* end = digits.data() + digits.size();
  auto [stop, error] = std::from_chars(digits.data(), end, number);
  if (error != std::errc() || stop != end || number > largest) return {};
  return number;
}

std::optional<double> read_decimal(std::string_view text) {
  std::string_view digits = trimmed(text);
  if (digits.starts_with('+')) {
    digits.remove_prefix(1);
    // Without this "+-5" would pass as -5.
    if (digits.starts_with('-')) return {};
  }
  if (digits.ends_with(')')) return {};  // "nan(...)"
  double number = 0;
  const char* end = digits.data() + digits.size();
  auto [stop, error] = std::from_chars(digits.data(), end, number);
  if (stop != end || error == std::errc::invalid_argument) return {};
  if (error != std::errc::result_out_of_range) return number;
  // Too small is nothing, too large is without end.
  if (digits.find("e-") != digits.npos || digits.find("E-") != digits.npos) return 0.0;
  // "1e999" becomes infinity here, and "-1e999" its negative.
  constexpr double endless = std::numeric_limits<double>::infinity();
  return digits.starts_with('-') ? -endless : endless;
}

}  // namespace zuno
