/*
 * Writes JSON in two ways behind matching calls: JsonTextSink appends text to out_, and
 * JsonValueSink builds a Json tree. In the text sink, commas and line breaks come from separate(),
 * which before_value() and key() call, steered by first_, after_key_ and depth_. Begin and end
 * calls must therefore pair up, and inside an object each value needs a key() before it. Numbers
 * and strings go through the append functions, which can also be used alone.
 */
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/json_io.h"
#include "base/strings.h"

namespace zuno {

namespace {

// The shortest digits that read back as the same value: plain for ordinary magnitudes (100000.0), with an
// exponent far from 1 (1e20). A whole number keeps its fraction part, which tells it from an integer.
template <class Float>
void append_shortest(std::string& out, Float value) {
  if (!std::isfinite(value)) {
    out += "null";
    return;
  }
  char digits[32];
  // Whole numbers below ten million fit into uint32_t and take this short way. The sign is written
  // separately, so negative zero stays "-0.0".
  if (value == std::trunc(value) && std::fabs(value) < 1e7f) {
    if (std::signbit(value)) out += '-';
    auto end = std::to_chars(digits, digits + sizeof digits, static_cast<uint32_t>(std::fabs(value))).ptr;
    out.append(digits, end).append(".0");
    return;
  }
  const char* end = std::to_chars(digits, digits + sizeof digits, value, std::chars_format::scientific).ptr;
  const char* mark = static_cast<const char*>(std::memchr(digits, 'e', static_cast<size_t>(end - digits)));
  int exponent = 0;
  // from_chars takes no plus sign, and scientific output has one, as in "1e+20".
  std::from_chars(mark[1] == '+' ? mark + 2 : mark + 1, end, exponent);

  const char* at = digits;
  if (*at == '-') out += *at++;
  // The limits are inclusive: 1e-5 is still written as 0.00001 and 1e15 in full, while 1e16 keeps
  // its exponent.
  if (exponent < -5 || exponent > 15) {
    out.append(at, mark).append("e").append(std::to_string(exponent));
    return;
  }
  std::string whole(1, *at);  // the digits without their point
  if (mark - at > 2) whole.append(at + 2, mark);
  if (exponent < 0) {
    // For 0.00012 the digits are "12" and the exponent is -4, so three zeros go between the point
    // and the digits.
    out.append("0.").append(static_cast<size_t>(-exponent - 1), '0').append(whole);
    return;
  }
  const auto before_point = static_cast<size_t>(exponent) + 1;
  // 12000000 has the digits "12" and exponent 7: eight places before the point, so six zeros are
  // added. 123.45 has more digits than its three places and is split after "123".
  if (whole.size() <= before_point) {
    out.append(whole).append(before_point - whole.size(), '0').append(".0");
  } else {
    out.append(whole, 0, before_point).append(".").append(whole, before_point);
  }
}

template <class Float>
Float finite(Float value) {
  if (std::isnan(value)) return 0;
  return std::isinf(value) ? std::copysign(std::numeric_limits<Float>::max(), value) : value;
}

// 0: stands as it is; 'u': four hexadecimal digits; 'x': not ASCII, to be checked; else the letter after the
// backslash.
struct EscapeTable {
  char of[256] = {};
  constexpr EscapeTable() {
    for (int c = 0; c < 32; ++c) of[c] = 'u';
    for (int c = 128; c < 256; ++c) of[c] = 'x';
    // Must come after the loop over the control characters, because the short forms replace the
    // 'u' of five of them.
    of['\b'] = 'b', of['\f'] = 'f', of['\n'] = 'n', of['\r'] = 'r', of['\t'] = 't', of['"'] = '"', of['\\'] = '\\';
  }
};
constexpr EscapeTable escapes;

}  // namespace

void append_json_float(std::string& out, double value) { append_shortest(out, value); }
void append_json_float(std::string& out, float value) { append_shortest(out, value); }

void append_json_string(std::string& out, std::string_view text) {
  // A file name may hold bytes that are no UTF-8; written as they are, nobody could read the document again.
  std::string repaired;
  for (char c : text) {
    if (escapes.of[static_cast<uint8_t>(c)] == 'x') {
      // The view is moved to the repaired copy, which lives until the function returns. Pure ASCII
      // text never gets here and costs no check.
      if (!is_valid_utf8(text)) text = repaired = valid_utf8(text);
      break;
    }
  }
  out += '"';
  size_t written = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto c = static_cast<uint8_t>(text[i]);
    const char escape = escapes.of[c];
    if (escape == 0 || escape == 'x') continue;
    // Plain characters are copied in runs, not one by one; written marks the start of the run that
    // is still due.
    out.append(text, written, i - written);
    written = i + 1;
    out += '\\';
    out += escape;
    if (escape == 'u') {
      out.append("00");
      out += "0123456789abcdef"[c >> 4];
      out += "0123456789abcdef"[c & 15];
    }
  }
  out.append(text, written);
  out += '"';
}

void JsonTextSink::new_line() {
  out_ += '\n';
  out_.append(2 * depth_, ' ');
}

void JsonTextSink::separate() {
  if (!first_) out_ += ',';
  first_ = false;
  if (file_) new_line();
}

// A value after a key stands on the key's line, and key() has already set the comma. At depth 0
// there is nothing to separate.
void JsonTextSink::before_value() {
  if (after_key_) {
    after_key_ = false;
  } else if (depth_ > 0) {
    separate();
  }
}

void JsonTextSink::begin(char bracket) {
  // Comes before the depth grows, since the bracket still belongs to the outer container.
  before_value();
  out_ += bracket;
  ++depth_;
  first_ = true;
}

void JsonTextSink::end(char bracket) {
  --depth_;
  // The depth is already lowered, so the bracket lines up with the line that opened the container.
  // An empty container stays on one line, as "[]".
  if (!first_ && file_) new_line();
  out_ += bracket;
  // The container just closed is itself an item of the outer one, so a comma is due before the
  // next.
  first_ = false;
}

void JsonTextSink::key(std::string_view key) {
  separate();
  append_json_string(out_, key);
  out_ += file_ ? ": " : ":";
  after_key_ = true;
}

void JsonTextSink::null() {
  before_value();
  out_ += "null";
}

void JsonTextSink::boolean(bool value) {
  before_value();
  out_ += value ? "true" : "false";
}

void JsonTextSink::integer(uint64_t value) {
  before_value();
  char digits[24];
  out_.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

void JsonTextSink::negative(int64_t value) {
  before_value();
  char digits[24];
  out_.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

void JsonTextSink::number(float value) {
  before_value();
  // The float overload finds the shortest digits for a float: 0.1f gives 0.1, not the longer
  // digits of its double value. In a file, finite() keeps null from standing where a number
  // belongs.
  append_json_float(out_, file_ ? finite(value) : value);
}

void JsonTextSink::number(double value) {
  before_value();
  append_json_float(out_, file_ ? finite(value) : value);
}

void JsonTextSink::text(std::string_view value) {
  before_value();
  append_json_string(out_, value);
}

void JsonTextSink::value(const Json& value) {
  if (const bool* flag = value.as_bool()) return boolean(*flag);
  if (const uint64_t* whole = value.as_unsigned()) return integer(*whole);
  if (const int64_t* below_zero = value.as_negative()) return negative(*below_zero);
  if (const double* fraction = value.as_float()) return number(*fraction);
  if (const std::string* string = value.as_text()) return text(*string);
  if (const Json::Array* array = value.as_array()) {
    begin_array();
    for (const Json& element : *array) this->value(element);
    return end_array();
  }
  if (const Json::Object* object = value.as_object()) {
    begin_object();
    for (const auto& [name, member] : *object) {
      key(name);
      this->value(member);
    }
    return end_object();
  }
  null();
}

// Containers above the open ones are complete, so the pointers to the open ones stay good.
Json* JsonValueSink::place(Json value) {
  // Without an open container the value becomes the root and replaces the one before.
  if (open_.empty()) {
    root_ = std::move(value);
    return &root_;
  }
  Json& container = *open_.back();
  if (Json::Array* array = container.as_array()) return &array->emplace_back(std::move(value));
  // A repeated key replaces the earlier value. The key is moved out, so each member needs its own.
  return &(container.as_object()->insert_or_assign(std::move(key_), std::move(value)).first->second);
}

void JsonValueSink::number(double value) {
  if (std::isfinite(value)) {
    place(value);
  } else {
    null();
  }
}

// A value is text for the pages in the end, so its texts are repaired here already.
void JsonValueSink::text(std::string_view value) {
  if (is_valid_utf8(value)) {
    place(value);
  } else {
    place(valid_utf8(value));
  }
}

}  // namespace zuno
