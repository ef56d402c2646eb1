/*
 * Reads options from the command line by plain search, without a table of known switches.
 */
#include "shell/arguments.h"

#include <algorithm>
#include <charconv>

namespace zuno {

std::optional<std::string> option_value(const Arguments& arguments, std::string_view option) {
  auto found = std::ranges::find(arguments, option);
  // Steps on to the value; an option that is the last word has none.
  if (found == arguments.end() || ++found == arguments.end()) return std::nullopt;
  return *found;
}

std::optional<uint32_t> read_process_id(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  uint32_t number = 0;
  const char* end = text.data() + text.size();
  // The whole text must be used up: "+12" gives 12, while "12a", an empty text and 4294967296, too
  // large for 32 bits, give none.
  auto [rest, problem] = std::from_chars(text.data(), end, number);
  if (problem != std::errc() || rest != end) return std::nullopt;
  return number;
}

std::optional<uint32_t> predecessor(const Arguments& arguments) {
  const auto text = option_value(arguments, "--wait-pid");
  return text ? read_process_id(*text) : std::nullopt;
}

bool is_self_test(const Arguments& arguments) {
  return std::ranges::any_of(arguments, [](const std::string& word) {
    return word == "--selftest" || word.starts_with("--eval") || word.starts_with("--bench");
  });
}

}  // namespace zuno
