/*
 * Turns presenter calls and answers into single lines of JSON and back, and converts the values in
 * them to the types that callers want. call_line and read_call are a pair, as are answer_line and
 * read_answer. Both pairs pass their values through to_json and from_json, so a kind of value
 * added to one needs its counterpart in the other. The readers fail only where parse_json does;
 * absent fields take defaults. Conversions that fail quote the value through describe.
 */
#include "slides/com_value.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>

namespace zuno {
namespace {

// A number stands as itself, everything else as an object that names its kind where JSON would not.
Json to_json(const ComValue& value) {
  if (auto* number = std::get_if<int32_t>(&value)) return Json(*number);
  if (auto* flag = std::get_if<bool>(&value)) return Json(*flag);
  if (auto* real = std::get_if<double>(&value)) return Json(*real);
  if (auto* text = std::get_if<std::string>(&value)) return Json(*text);
  if (auto* object = std::get_if<Dispatch>(&value)) return Json(Json::Object{{"object", object->object}});
  return Json();
}

ComValue from_json(const Json& json) {
  if (json.as_unsigned() || json.as_negative()) return static_cast<int32_t>(static_cast<int64_t>(json.number_or(0)));
  if (auto* flag = json.as_bool()) return *flag;
  if (auto* real = json.as_float()) return *real;
  if (auto* text = json.as_text()) return *text;
  // A plain text was taken above, so a Dispatch and a text with the same letters stay apart on the
  // line.
  if (auto* object = json["object"].as_text()) return Dispatch{*object};
  // Null comes back as Empty, and so does a list or an object without a text under "object".
  return {};
}

std::string quoted(std::string_view text) {
  std::string out;
  append_json_string(out, text);
  return out;
}

std::string real_text(double value) {
  std::string text = fmt::format("{}", value);
  // 2.0 is formatted as "2", which would look like an integer in a message, so it becomes "2.0".
  // 2.5 and 1e+20 stay as they are, and so do inf and nan.
  if (std::isfinite(value) && text.find_first_of(".e") == std::string::npos) text += ".0";
  return text;
}

}  // namespace

std::string ComError::text() const { return fmt::format("{} (0x{:08X})", msg, static_cast<uint32_t>(hr)); }

std::string describe(const ComValue& value) {
  if (auto* number = std::get_if<int32_t>(&value)) return fmt::format("I32({})", *number);
  if (auto* flag = std::get_if<bool>(&value)) return fmt::format("Bool({})", *flag);
  if (auto* real = std::get_if<double>(&value)) return fmt::format("F64({})", real_text(*real));
  if (auto* text = std::get_if<std::string>(&value)) return fmt::format("Str({})", quoted(*text));
  return std::holds_alternative<Dispatch>(value) ? "Disp(Dispatch)" : "Empty";
}

Result<int32_t> com_value_to_int(const ComValue& value) {
  if (auto* number = std::get_if<int32_t>(&value)) return *number;
  // True is -1, as in COM's own VARIANT_BOOL.
  if (auto* flag = std::get_if<bool>(&value)) return *flag ? -1 : 0;
  if (auto* real = std::get_if<double>(&value)) {
    using Limits = std::numeric_limits<int32_t>;
    // Casting NaN or a real outside the range to int32_t is undefined, so these are dealt with
    // before the cast: 3e9 gives 2147483647, while -2.9 simply loses its fraction and gives -2.
    if (std::isnan(*real)) return 0;
    if (*real <= Limits::min()) return Limits::min();
    return *real >= Limits::max() ? Limits::max() : static_cast<int32_t>(*real);
  }
  return fail(fmt::format("not an integer: {}", describe(value)));
}

Result<std::string> com_value_to_string(const ComValue& value) {
  if (std::holds_alternative<std::monostate>(value)) return "";
  if (auto* number = std::get_if<int32_t>(&value)) return std::to_string(*number);
  if (auto* text = std::get_if<std::string>(&value)) return *text;
  return fail(fmt::format("not a string: {}", describe(value)));
}

Result<Dispatch> com_value_to_dispatch(const ComValue& value) {
  if (auto* object = std::get_if<Dispatch>(&value)) return *object;
  return fail(fmt::format("not a COM object: {}", describe(value)));
}

std::string call_line(const PresenterCall& call) {
  Json::Array args;
  for (const ComValue& value : call.args) args.push_back(to_json(value));
  return Json(Json::Object{{"id", call.id},
                           {"object", call.object},
                           {"member", call.member},
                           {"args", std::move(args)}})
      .dump();
}

Result<PresenterCall> read_call(std::string_view line) {
  const Json json = TRY(parse_json(line));
  PresenterCall call;
  call.id = static_cast<uint64_t>(json["id"].number_or(0));
  call.object = json["object"].text_or("");
  call.member = json["member"].text_or("");
  if (auto* args = json["args"].as_array()) {
    for (const Json& value : *args) call.args.push_back(from_json(value));
  }
  return call;
}

std::string answer_line(const PresenterAnswer& answer) {
  Json json(Json::Object{{"id", answer.id}});
  if (answer.result) {
    json["value"] = to_json(*answer.result);
  } else {
    json["hr"] = answer.result.error().hr;
    json["msg"] = answer.result.error().msg;
  }
  return json.dump();
}

Result<PresenterAnswer> read_answer(std::string_view line) {
  const Json json = TRY(parse_json(line));
  PresenterAnswer answer{static_cast<uint64_t>(json["id"].number_or(0)), from_json(json["value"])};
  // The presence of "hr" decides, not a missing value: a call that succeeds with Empty has a null
  // value and must not turn into an error.
  if (json.find("hr")) {
    answer.result = std::unexpected(ComError{static_cast<int32_t>(json["hr"].number_or(0)), json["msg"].text_or("")});
  }
  return answer;
}

}  // namespace zuno
