/*
 * Turns a pattern into a file name in a fixed order: the placeholders are filled in first, so that
 * the inserted text is checked for forbidden characters too, then the name is cut to length, and
 * trimmed last, as the cut may leave a space at the end.
 */
#include "containers/file_names.h"

#include <fmt/format.h>

#include "base/strings.h"

namespace zuno {

namespace {

constexpr size_t longest_name = 240;  // bytes; file systems take 255, with a number and the extension

std::string without_forbidden(std::string_view name) {
  std::string clean;
  for (size_t i = 0; i < name.size(); ++i) {
    auto byte = static_cast<unsigned char>(name[i]);
    auto next = i + 1 < name.size() ? static_cast<unsigned char>(name[i + 1]) : 0;
    // In UTF-8 these take two bytes, and both together become one "_".
    if (byte == 0xc2 && next >= 0x80 && next <= 0x9f) {  // the control characters 128 to 159
      clean += '_';
      ++i;
    } else if (byte < 32 || byte == 127 || std::string_view("\"*/:<>?\\|").find(name[i]) != std::string_view::npos) {
      clean += '_';
    } else {
      clean += name[i];
    }
  }
  return clean;
}

}  // namespace

std::string expand_name_template(std::string_view pattern, uint32_t part, std::time_t now) {
  std::string name(is_blank(pattern) ? usual_name : trimmed(pattern));
  std::tm local{};
  tzset();  // the operator may have corrected the time zone
  localtime_r(&now, &local);
  replace_all(name, "{date}", fmt::format("{:04}-{:02}-{:02}", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday));
  replace_all(name, "{time}", fmt::format("{:02}-{:02}-{:02}", local.tm_hour, local.tm_min, local.tm_sec));
  replace_all(name, "{part}", fmt::format("{:03}", part));
  name = without_forbidden(name);
  if (name.size() > longest_name) {
    // The name is longer than 240, so name[240] exists. If a two-byte letter lies at 239 and 240,
    // `end` goes back to 239 and the whole letter is dropped.
    size_t end = longest_name;
    while ((name[end] & 0xc0) == 0x80) --end;  // within a letter
    name.resize(end);
  }
  name = trimmed(name);
  return name.empty() ? "Zuno" : name;
}

}  // namespace zuno
