/*
 * Reduces the name a title designer gave a field to a key, cutting one known ending and replacing
 * characters other than letters, numbers and "-" with "_".
 */
#include "model/title_field.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/strings.h"

namespace zuno {

static bool belongs_to_key(UChar32 letter) {
  constexpr uint32_t numbers = U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK;
  return letter == '-' || u_isUAlphabetic(letter) || (U_GET_GC_MASK(letter) & numbers);
}

std::string split_title_field(std::string_view name) {
  const std::string valid = valid_utf8(trimmed(name));
  std::string_view rest = valid;
  // ".Fill.Color" must precede ".Color"; otherwise "Box.Fill.Color" would lose just the last part
  // and end as "Box_Fill".
  for (std::string_view ending : {".Text", ".Source", ".Fill.Color", ".Color", ".Fill"}) {
    if (!rest.ends_with(ending)) continue;
    rest.remove_suffix(ending.size());
    break;
  }
  std::string key;
  int32_t at = 0;
  // Counts code points and not bytes, so the limit of 40 does not cut a letter of several bytes in
  // half.
  for (int letters = 0; letters < 40 && at < static_cast<int32_t>(rest.size()); ++letters) {
    const int32_t begin = at;
    UChar32 letter = 0;
    U8_NEXT(rest.data(), at, static_cast<int32_t>(rest.size()), letter);
    key += belongs_to_key(letter) ? rest.substr(begin, at - begin) : "_";
  }
  // A name that is nothing but an ending, such as ".Text", leaves no key.
  return key.empty() ? "text" : key;
}

}  // namespace zuno
