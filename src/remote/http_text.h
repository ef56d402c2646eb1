#pragma once

#include <string>
#include <string_view>

namespace zuno {

// The value that a function gets: with a selected name, the functions for titles want "field=value".
std::string compose_function_value(std::string_view function, std::string_view selected_name, const std::string& value);

}  // namespace zuno
