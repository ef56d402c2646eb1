#pragma once

#include <set>
#include <string>
#include <vector>

namespace zuno {

// The names of the installed fonts in lower case: families and full names, also without "bold", "italic" and the like.
// Read once; fonts installed later count after the next start.
const std::set<std::string>& installed_font_names();

// Whether texts in this font come out as they were laid out: it is there, or its stand-in whose letters are as wide.
bool can_show_font(const std::string& name, const std::set<std::string>& installed);

// The set for these names.
std::set<std::string> font_names_of(const std::vector<std::string>& names);

}  // namespace zuno
