#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zuno {

// Why something failed: a text for the reader and, below it, the failures that led there, outermost first.
// Functions that can fail answer a Result; nothing throws across a module's edge.
struct Error {
  std::string text;
  std::vector<std::string> causes;

  Error() = default;
  explicit Error(std::string_view message) : text(message) {}
  Error(std::string_view message, const Error& cause) : text(message) {
    causes.push_back(cause.text);
    causes.insert(causes.end(), cause.causes.begin(), cause.causes.end());
  }

  // The text and its causes joined by ": ".
  std::string full() const {
    std::string joined = text;
    for (const std::string& cause : causes) joined.append(": ").append(cause);
    return joined;
  }

  bool operator==(const Error&) const = default;
};

template <class T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(std::string_view text) { return std::unexpected(Error(text)); }
inline std::unexpected<Error> fail(std::string_view text, const Error& cause) {
  return std::unexpected(Error(text, cause));
}

// The system's text for an errno value, as an error.
Error system_error(int code);

}  // namespace zuno

// The value of a Result; a failure is handed up to the caller at once.
#define TRY(expression)                                                           \
  __extension__({                                                                 \
    auto zuno_try_result = (expression);                                          \
    if (!zuno_try_result) return std::unexpected(std::move(zuno_try_result.error())); \
    *std::move(zuno_try_result);                                                  \
  })
