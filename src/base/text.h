#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>

namespace zuno {

// Every text shown to the operator exists in English and Vietnamese. The language is one process-wide value,
// read whenever a message is made; any thread may call these.
enum class Language { English, Vietnamese };

Language ui_language();
void set_ui_language(Language language);
// "vi" in any letter case is Vietnamese, everything else English.
Language language_from_code(std::string_view code);
std::string_view language_code(Language language);

// The text for the present language.
inline std::string_view tr(std::string_view english, std::string_view vietnamese) {
  return ui_language() == Language::Vietnamese ? vietnamese : english;
}

// The same with placeholders.
template <class... Args>
std::string trf(fmt::format_string<Args...> english, fmt::format_string<Args...> vietnamese, Args&&... args) {
  return fmt::format(ui_language() == Language::Vietnamese ? vietnamese : english, std::forward<Args>(args)...);
}

}  // namespace zuno
