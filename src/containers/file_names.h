#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

namespace zuno {

inline constexpr std::string_view usual_name = "Zuno_{date}_{time}";

// A file name without extension from the operator's pattern: {date}, {time} and {part} are filled in, and every
// character that some system refuses in file names becomes "_". A blank pattern is the usual one.
std::string expand_name_template(std::string_view pattern, uint32_t part, std::time_t now = std::time(nullptr));

}  // namespace zuno
