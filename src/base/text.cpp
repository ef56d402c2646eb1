/*
 * Holds the process-wide language and turns it into a code and back. Codes other than "vi" all end
 * up as English.
 */
#include "base/text.h"

#include <atomic>

#include "base/strings.h"

namespace zuno {

namespace {
// Relaxed order suffices because no other data is published along with this value.
std::atomic<Language> current{Language::English};
}

Language ui_language() { return current.load(std::memory_order_relaxed); }
void set_ui_language(Language language) { current.store(language, std::memory_order_relaxed); }
Language language_from_code(std::string_view code) {
  return lower_ascii(code) == "vi" ? Language::Vietnamese : Language::English;
}
std::string_view language_code(Language language) { return language == Language::Vietnamese ? "vi" : "en"; }

}  // namespace zuno
