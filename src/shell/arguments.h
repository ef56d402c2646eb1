#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zuno {

// The command line, program path first. An option is its first occurrence, its value the word right after it.
using Arguments = std::vector<std::string>;

std::optional<std::string> option_value(const Arguments& arguments, std::string_view option);
// A number and nothing else; a "+" may stand before it.
std::optional<uint32_t> read_process_id(std::string_view text);
// The process that a restarted instance has to wait for; none when the option is missing or holds no number.
std::optional<uint32_t> predecessor(const Arguments& arguments);
// The program is testing itself: "--selftest", or any word that begins with "--eval" or "--bench".
bool is_self_test(const Arguments& arguments);

}  // namespace zuno
