#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// The calls by which Zuno drives the presenter program: one member of one object, by name. Both programs are built
// with this file. Presentations, slides and running shows are objects; what belongs to them goes when they close.

namespace zuno {

struct Dispatch {
  std::string object;  // "presentation/3/slide/2"
  bool operator==(const Dispatch&) const = default;
};
using ComValue = std::variant<std::monostate, int32_t, bool, double, std::string, Dispatch>;

// Why a call failed. The code says whether the program has gone away or only refuses at the moment.
struct ComError {
  int32_t hr = 0;
  std::string msg;

  static constexpr int32_t rejected = static_cast<int32_t>(0x80010001);      // busy, or stuck
  static constexpr int32_t disconnected = static_cast<int32_t>(0x80010108);  // it has ended
  static constexpr int32_t unknown_name = static_cast<int32_t>(0x80020006);
  static constexpr int32_t exception = static_cast<int32_t>(0x80020009);
  static constexpr int32_t show_ended = static_cast<int32_t>(0x80048240);  // the slide show was closed on the screen

  std::string text() const;
  operator Error() const { return Error(text()); }
};
template <class T = void>
using Called = std::expected<T, ComError>;

// As messages quote a value: I32(7), Bool(true), F64(2.5), Str("a"), Empty.
std::string describe(const ComValue& value);

// An integer as it is, a boolean as -1 or 0, a real without its fraction.
Result<int32_t> com_value_to_int(const ComValue& value);
// Empty gives an empty text, an integer its digits.
Result<std::string> com_value_to_string(const ComValue& value);
Result<Dispatch> com_value_to_dispatch(const ComValue& value);

struct PresenterCall {
  uint64_t id = 0;
  std::string object, member;
  std::vector<ComValue> args;
};
struct PresenterAnswer {
  uint64_t id = 0;  // 0: no answer, but news of a show
  Called<ComValue> result;
};

// One line each, without its end.
std::string call_line(const PresenterCall& call);
Result<PresenterCall> read_call(std::string_view line);
std::string answer_line(const PresenterAnswer& answer);
Result<PresenterAnswer> read_answer(std::string_view line);

}  // namespace zuno
