#pragma once

#include <string>
#include <string_view>

namespace zuno {

// The key under which a title keeps the text, picture or colour that a title designer calls by this name:
// "Headline.Text" is "Headline", "Title 1" is "Title_1".
std::string split_title_field(std::string_view name);

}  // namespace zuno
