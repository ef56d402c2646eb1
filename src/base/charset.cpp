/*
 * Converts through ICU in two steps, first to UTF-16 and then to UTF-8, with one status carried
 * through both.
 */
#include "base/charset.h"

#include <unicode/ucnv.h>
#include <unicode/ustring.h>

#include <cstdint>
#include <memory>

namespace zuno {

std::optional<std::string> utf8_from(const std::string& charset, std::string_view bytes) {
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<UConverter, decltype(&ucnv_close)> from(ucnv_open(charset.c_str(), &status), ucnv_close);
  // ICU would otherwise replace malformed bytes by a substitute character instead of failing.
  // After a failed open this call does nothing, since ICU functions return at once when the status
  // is already an error.
  ucnv_setToUCallBack(from.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
  if (U_FAILURE(status) || bytes.size() > INT32_MAX / 4) return {};
  std::u16string units(bytes.size() * 2 + 1, u'\0');
  const int32_t length = ucnv_toUChars(from.get(), units.data(), static_cast<int32_t>(units.size()), bytes.data(),
                                       static_cast<int32_t>(bytes.size()), &status);
  if (U_FAILURE(status)) return {};
  // One UTF-16 unit needs at most three bytes in UTF-8; a surrogate pair needs four for two units.
  std::string text(static_cast<size_t>(length) * 3 + 1, '\0');
  int32_t size = 0;
  u_strToUTF8WithSub(text.data(), static_cast<int32_t>(text.size()), &size, units.data(), length, 0xFFFD, nullptr, &status);
  if (U_FAILURE(status)) return {};
  text.resize(static_cast<size_t>(size));
  return text;
}

}  // namespace zuno
