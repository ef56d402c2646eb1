#pragma once

#include <string>
#include <string_view>

namespace zuno {

// Text helpers that know Unicode; texts are UTF-8.

// Without the white space (every Unicode kind of it) at both ends.
std::string_view trimmed(std::string_view text);
inline bool is_blank(std::string_view text) { return trimmed(text).empty(); }

// Full Unicode lower-casing, and the one that touches only A to Z.
std::string lower_case(std::string_view text);
std::string lower_ascii(std::string_view text);

// The text with every invalid sequence replaced by U+FFFD: file names are bytes, JSON is not.
std::string valid_utf8(std::string_view bytes);
bool is_valid_utf8(std::string_view bytes);
// From UTF-16 in that byte order, without its mark; lone halves of a pair become U+FFFD.
std::string utf8_from_utf16(std::string_view bytes, bool little_endian);

void replace_all(std::string& text, std::string_view token, std::string_view value);

// As it stands in an address: every byte but letters, digits and "/-_.~" as "%" and two digits.
std::string percent_encoded(std::string_view text);
// -1 for what is no hexadecimal digit.
int hex_value(char digit);

// Of a path, with "/" and "\" both as separators: the last component, and what its last dot separates. A name
// whose only dot is its first character has no extension.
std::string_view path_file_name(std::string_view path);
std::string_view path_stem(std::string_view path);
std::string_view path_extension(std::string_view path);

}  // namespace zuno
