#pragma once

#include <string>
#include <string_view>

namespace zuno {

// The bytes behind an address's text: every "%" with two hexadecimal digits stands for one, all others for themselves.
std::string percent_decoded(std::string_view text);

}  // namespace zuno
