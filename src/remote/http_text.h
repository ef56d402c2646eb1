#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zuno {

// Keys in small letters, both decoded, in the order of the address.
using QueryPairs = std::vector<std::pair<std::string, std::string>>;
QueryPairs parse_query(std::string_view text);
// Of the first pair with that key; empty when there is none.
std::string query_value(const QueryPairs& pairs, std::string_view key);
// "+" is a blank; a "%" without two hexadecimal digits stays.
std::string percent_decode(std::string_view text);

// The value that a function gets: with a selected name, the functions for titles want "field=value".
std::string compose_function_value(std::string_view function, std::string_view selected_name, const std::string& value);

}  // namespace zuno
