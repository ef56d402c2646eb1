/*
 * Hands out JSON values through one pull interface from two places: JsonTextSource parses text,
 * and JsonValueSource walks a Json tree already in memory. A caller takes a token; if that opens
 * an array or object, it asks next_element() or next_member() and consumes one value after each
 * Item, until End or Failed. The text source carries its state in at_, depth_ and first_, the
 * value source in next_ and the stack open_. A failure travels up as false or Step::Failed, while
 * its reason stays in the source.
 */
#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <limits>

#include "base/json_io.h"
#include "base/strings.h"

namespace zuno {

namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

std::string float_text(double value) {
  std::string text;
  append_json_float(text, value);
  return text;
}

// Encodes one code point as one to four UTF-8 bytes: U+20AC becomes E2 82 AC. There is no range
// check here; take_escape() has already joined surrogate pairs and refused lone halves.
void append_code_point(std::string& out, uint32_t c) {
  if (c < 0x80) {
    out += static_cast<char>(c);
    return;
  }
  if (c < 0x800) {
    out += static_cast<char>(0xC0 | c >> 6);
  } else {
    if (c < 0x10000) {
      out += static_cast<char>(0xE0 | c >> 12);
    } else {
      out += static_cast<char>(0xF0 | c >> 18);
      out += static_cast<char>(0x80 | (c >> 12 & 63));
    }
    out += static_cast<char>(0x80 | (c >> 6 & 63));
  }
  out += static_cast<char>(0x80 | (c & 63));
}

}  // namespace

// A number read from text keeps its digits and is converted only here; one from a Json tree has
// empty digits and carries its value in number.
double JsonToken::as_double() const { return digits.empty() ? number : json_number<double>(digits); }

std::string JsonToken::description() const {
  switch (kind) {
    case Kind::Null: return "null";
    case Kind::Boolean: return flag ? "boolean `true`" : "boolean `false`";
    case Kind::Unsigned: return fmt::format("integer `{}`", whole);
    case Kind::Negative: return fmt::format("integer `{}`", below_zero);
    case Kind::Float: return "floating point " + float_text(as_double());
    case Kind::Text: {
      std::string found = "string ";
      append_json_string(found, text);  // on one line, whatever it holds
      return found;
    }
    case Kind::Array: return "sequence";
    case Kind::Object: return "map";
  }
  return {};
}

// Keeps only the first reason, with the place where it arose, so a later failure on the way out
// can't hide the cause. The result is always false, so callers can return it directly.
bool JsonSource::fail(std::string reason) {
  if (reason_.empty()) reason_ = std::move(reason) + place();
  return false;
}

bool JsonSource::invalid_type(const JsonToken& found, std::string_view expected) {
  return fail(fmt::format("invalid type: {}, expected {}", found.description(), expected));
}

bool JsonSource::invalid_value(const JsonToken& found, std::string_view expected) {
  return fail(fmt::format("invalid value: {}, expected {}", found.description(), expected));
}

// --- text

std::string JsonTextSource::place() const {
  // The column is the count of bytes read on the current line. That is why the parser steps over
  // an offending character before it calls fail(): in "[1 2]" the 2 is passed first and reported
  // as column 4.
  const std::string_view read = text_.substr(0, std::min(at_, text_.size()));
  const size_t line_start = read.rfind('\n') + 1;  // npos + 1 is 0
  return fmt::format(" at line {} column {}", std::count(read.begin(), read.end(), '\n') + 1, read.size() - line_start);
}

void JsonTextSource::skip_space() {
  while (at_ < text_.size() && (text_[at_] == ' ' || text_[at_] == '\n' || text_[at_] == '\t' || text_[at_] == '\r')) {
    ++at_;
  }
}

bool JsonTextSource::literal(std::string_view word) {
  // Near the end substr() yields fewer characters, which simply compare unequal, so no length
  // check is needed.
  if (text_.substr(at_, word.size()) != word) {
    ++at_;
    return fail("expected a value");
  }
  at_ += word.size();
  return true;
}

// Consumes the value only if it is null; otherwise at_ has passed nothing but white space and
// take() can still read the value.
bool JsonTextSource::take_null() {
  skip_space();
  if (text_.substr(at_, 4) != "null") return false;
  at_ += 4;
  return true;
}

bool JsonTextSource::take(JsonToken& token) {
  skip_space();
  if (at_ == text_.size()) return fail("the text ends where a value should stand");
  const char c = text_[at_];
  switch (c) {
    case 'n': token.kind = JsonToken::Kind::Null; return literal("null");
    case 't': token.kind = JsonToken::Kind::Boolean; token.flag = true; return literal("true");
    case 'f': token.kind = JsonToken::Kind::Boolean; token.flag = false; return literal("false");
    case '"': {
      token.kind = JsonToken::Kind::Text;
      std::string_view piece;
      std::string buffer;
      if (!take_string(piece, buffer)) return false;
      // An escape adds at least one byte to the buffer, so an empty buffer means that there was
      // none and the piece still points into the source text.
      if (buffer.empty()) {
        token.text.assign(piece);
      } else {
        token.text = std::move(buffer);
      }
      return true;
    }
    case '[':
    case '{':
      token.kind = c == '[' ? JsonToken::Kind::Array : JsonToken::Kind::Object;
      ++at_;
      // The limit also bounds the recursion of take_value() and skip(), which go one call deeper
      // per open container. next() lowers depth_ again at the closing bracket.
      if (++depth_ > depth_limit_) return fail("values are nested too deeply");
      // Tells the following next() that no comma is due before the first item.
      first_ = true;
      return true;
    default: return take_number(token);
  }
}

// Checks the JSON number grammar by hand, since from_chars is more lenient about leading zeros and
// bare points. Called from take() with at_ on an existing character, so the first access is in
// range.
bool JsonTextSource::take_number(JsonToken& token) {
  const size_t start = at_;
  const auto at_digit = [&] { return at_ < text_.size() && is_digit(text_[at_]); };
  const bool below_zero = text_[at_] == '-';
  if (below_zero) ++at_;
  if (!at_digit()) {
    if (at_ < text_.size()) ++at_;
    return fail(below_zero ? "invalid number" : "expected a value");
  }
  bool whole = true;
  if (text_[at_++] == '0') {
    // A zero may only stand alone before the point: "0.5" passes, "01" fails.
    if (at_digit()) return fail("invalid number");
  } else {
    while (at_digit()) ++at_;
  }
  if (at_ < text_.size() && text_[at_] == '.') {
    whole = false;
    ++at_;
    if (!at_digit()) return fail("invalid number");
    while (at_digit()) ++at_;
  }
  if (at_ < text_.size() && (text_[at_] == 'e' || text_[at_] == 'E')) {
    whole = false;
    ++at_;
    if (at_ < text_.size() && (text_[at_] == '+' || text_[at_] == '-')) ++at_;
    if (!at_digit()) return fail("invalid number");
    while (at_digit()) ++at_;
  }

  // The digits are kept for each kind, so as_double() works on integers too, straight from the
  // written number.
  token.digits = text_.substr(start, at_ - start);
  const char* first = token.digits.data();
  const char* last = first + token.digits.size();
  // "-0" becomes a Float because an integer would lose its sign. An integer that doesn't fit, such
  // as one of 25 digits, fails in from_chars and falls through to Float as well.
  if (whole && token.digits != "-0") {
    if (below_zero) {
      token.kind = JsonToken::Kind::Negative;
      if (std::from_chars(first, last, token.below_zero).ec == std::errc()) return true;
    } else {
      token.kind = JsonToken::Kind::Unsigned;
      if (std::from_chars(first, last, token.whole).ec == std::errc()) return true;
    }
  }
  token.kind = JsonToken::Kind::Float;
  return true;
}

template <class Float>
Float json_number(std::string_view digits) {
  // Expects the digits to be non-empty and already checked by take_number(); the range handling
  // below reads characters without testing for them.
  Float value = 0;
  if (std::from_chars(digits.data(), digits.data() + digits.size(), value).ec == std::errc()) return value;
  // Out of range. Too small is 0; too large is held as the largest finite value, which can be written again.
  const bool below_zero = digits.front() == '-';
  if (below_zero) digits.remove_prefix(1);
  // Both positions fall back to the end of the part before them: for "1e400" mark and point are
  // both 1.
  const size_t mark = std::min(digits.find_first_of("eE"), digits.size());
  const size_t point = std::min(digits.find('.'), mark);
  long exponent = 0;
  if (mark < digits.size()) {
    std::string_view power = digits.substr(mark + 1);
    // from_chars accepts a minus sign but no plus sign.
    if (power.front() == '+') power.remove_prefix(1);
    if (std::from_chars(power.data(), power.data() + power.size(), exponent).ec != std::errc()) {
      // The exponent itself overflowed, so only its sign matters. Half of the limit leaves room
      // for adding the digit positions below without another overflow.
      exponent = power.front() == '-' ? std::numeric_limits<long>::min() / 2 : std::numeric_limits<long>::max() / 2;
    }
  }
  const size_t leading = digits.find_first_of("123456789");
  // Without a non-zero digit before the exponent the value is zero, whatever the exponent says.
  if (leading >= mark) return 0;
  // Estimates the power of ten from the first non-zero digit; only its sign decides. "1e400" gives
  // 400 + 1 - 0 = 401, thus the largest value; "0.001e-400" gives -400 + 1 - 4 = -403, thus 0.
  const long magnitude = exponent + static_cast<long>(point) - static_cast<long>(leading);
  value = magnitude > 0 ? std::numeric_limits<Float>::max() : 0;
  return below_zero ? -value : value;
}
template double json_number<double>(std::string_view);
template float json_number<float>(std::string_view);

// Reads a string whose opening quote is at at_. Without escapes the text is a view of the source
// and nothing is copied; otherwise it is a view of the buffer. The buffer must come in empty,
// because its content decides between the two.
bool JsonTextSource::take_string(std::string_view& text, std::string& buffer) {
  size_t start = ++at_;
  for (;;) {
    while (at_ < text_.size() && text_[at_] != '"' && text_[at_] != '\\' && static_cast<uint8_t>(text_[at_]) >= 32) ++at_;
    if (at_ == text_.size()) return fail("the text ends inside a string");
    const char c = text_[at_];
    if (c == '"') {
      text = text_.substr(start, at_ - start);
      // Adds what follows the last escape: for "a\nb" the buffer holds "a" and the line break by
      // now, and "b" is still due.
      if (!buffer.empty()) text = buffer.append(text);
      ++at_;
      // The check comes last, on the decoded text and with the closing quote passed.
      return is_valid_utf8(text) || fail("a string is not valid UTF-8");
    }
    if (c != '\\') {
      ++at_;
      return fail("a control character stands in a string");
    }
    // Saves the plain run before the backslash; the next run starts behind the escape.
    buffer.append(text_, start, at_ - start);
    ++at_;
    if (!take_escape(buffer)) return false;
    start = at_;
  }
}

bool JsonTextSource::take_escape(std::string& out) {
  if (at_ == text_.size()) return fail("the text ends inside a string");
  switch (text_[at_++]) {
    case '"': out += '"'; return true;
    case '\\': out += '\\'; return true;
    case '/': out += '/'; return true;
    case 'b': out += '\b'; return true;
    case 'f': out += '\f'; return true;
    case 'n': out += '\n'; return true;
    case 'r': out += '\r'; return true;
    case 't': out += '\t'; return true;
    case 'u': break;
    default: return fail("invalid escape");
  }
  uint32_t unit = 0;
  if (!take_hex(unit)) return false;
  if (unit >= 0xD800 && unit < 0xE000) {  // half of a pair
    uint32_t second = 0;
    if (unit >= 0xDC00 || text_.substr(at_, 2) != "\\u") return fail("half a surrogate pair stands alone");
    at_ += 2;
    if (!take_hex(second)) return false;
    if (second < 0xDC00 || second > 0xDFFF) return fail("half a surrogate pair stands alone");
    // Each half carries ten bits: D83D and DE00 give 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
    unit = 0x10000 + ((unit - 0xD800) << 10) + (second - 0xDC00);
  }
  append_code_point(out, unit);
  return true;
}

bool JsonTextSource::take_hex(uint32_t& unit) {
  const std::string_view digits = text_.substr(at_, 4);
  const char* end = digits.data() + digits.size();
  // All four characters must be consumed. from_chars stops at the first one that is no hexadecimal
  // digit, and for an unsigned target it takes no sign either.
  if (digits.size() < 4 || std::from_chars(digits.data(), end, unit, 16).ptr != end) return fail("invalid escape");
  at_ += 4;
  return true;
}

// Moves to the next item of the innermost open container, or leaves it at the closing bracket.
// After Item, at_ stands where the item should begin, or at the end of the text if that stops
// after a comma.
JsonSource::Step JsonTextSource::next(char closing) {
  skip_space();
  // Cleared on each call, so after a nested container has closed, the outer one again demands a
  // comma.
  const bool first = std::exchange(first_, false);
  if (at_ == text_.size()) return fail(closing == ']' ? "the text ends inside a list" : "the text ends inside an object"), Step::Failed;
  const char c = text_[at_];
  if (c == closing) {
    ++at_;
    --depth_;
    return Step::End;
  }
  if (first) return Step::Item;
  ++at_;
  if (c != ',') return fail(closing == ']' ? "expected `,` or `]`" : "expected `,` or `}`"), Step::Failed;
  skip_space();
  // Without this look ahead "[1,]" would be reported as a missing value instead of a trailing
  // comma.
  if (at_ < text_.size() && text_[at_] == closing) {
    ++at_;
    return fail("trailing comma"), Step::Failed;
  }
  return Step::Item;
}

JsonSource::Step JsonTextSource::next_element() { return next(']'); }

JsonSource::Step JsonTextSource::next_member(std::string_view& key) {
  const Step step = next('}');
  if (step != Step::Item) return step;
  if (at_ == text_.size()) return fail("the text ends inside an object"), Step::Failed;
  if (text_[at_] != '"') {
    ++at_;
    return fail("key must be a string"), Step::Failed;
  }
  // A key with escapes is a view of this buffer, so it holds only until the next key is read, also
  // one in a nested object. Callers that need it longer must copy it.
  key_buffer_.clear();
  if (!take_string(key, key_buffer_)) return Step::Failed;
  skip_space();
  if (at_ == text_.size()) return fail("the text ends inside an object"), Step::Failed;
  if (text_[at_++] != ':') return fail("expected `:`"), Step::Failed;
  return Step::Item;
}

// Builds a whole tree by recursion. The value is assigned only once it has been read completely,
// so a failure leaves the caller's old value in place.
bool JsonTextSource::take_value(Json& value) {
  JsonToken token;
  if (!take(token)) return false;
  switch (token.kind) {
    case JsonToken::Kind::Null: value = Json(); return true;
    case JsonToken::Kind::Boolean: value = token.flag; return true;
    case JsonToken::Kind::Unsigned: value = token.whole; return true;
    case JsonToken::Kind::Negative: value = token.below_zero; return true;
    case JsonToken::Kind::Float: value = token.as_double(); return true;
    case JsonToken::Kind::Text: value = std::move(token.text); return true;
    case JsonToken::Kind::Array: {
      Json::Array array;
      for (;;) {
        const Step step = next_element();
        if (step == Step::Failed) return false;
        if (step == Step::End) break;
        if (!take_value(array.emplace_back())) return false;
      }
      value = std::move(array);
      return true;
    }
    case JsonToken::Kind::Object: {
      Json::Object object;
      for (;;) {
        std::string_view key;
        const Step step = next_member(key);
        if (step == Step::Failed) return false;
        if (step == Step::End) break;
        const auto [member, is_new] = object.try_emplace(std::string(key));
        // With unique_keys_ off, a repeated key is read into the same member and the last value
        // wins.
        if (!is_new && unique_keys_) return fail(fmt::format("duplicate field `{}`", key));
        if (!take_value(member->second)) return false;
      }
      value = std::move(object);
      return true;
    }
  }
  return false;
}

// Passes over one value with its contents, still checking the syntax, but not looking for
// duplicate keys.
bool JsonTextSource::skip() {
  JsonToken token;
  if (!take(token)) return false;
  const bool object = token.kind == JsonToken::Kind::Object;
  if (!object && token.kind != JsonToken::Kind::Array) return true;
  for (;;) {
    std::string_view key;
    const Step step = object ? next_member(key) : next_element();
    if (step != Step::Item) return step == Step::End;
    if (!skip()) return false;
  }
}

// To be called after the outermost value: only white space may follow it.
bool JsonTextSource::finish() {
  skip_space();
  if (at_ == text_.size()) return true;
  ++at_;
  return fail("trailing characters");
}

// --- values

bool JsonValueSource::take(JsonToken& token) {
  const Json& value = *next_;
  // A token used before may still hold digits from a text, which as_double() would prefer to
  // number.
  token.digits = {};
  if (const bool* flag = value.as_bool()) {
    token.kind = JsonToken::Kind::Boolean;
    token.flag = *flag;
  } else if (const uint64_t* whole = value.as_unsigned()) {
    token.kind = JsonToken::Kind::Unsigned;
    token.whole = *whole;
  } else if (const int64_t* below_zero = value.as_negative()) {
    token.kind = JsonToken::Kind::Negative;
    token.below_zero = *below_zero;
  } else if (const double* number = value.as_float()) {
    token.kind = JsonToken::Kind::Float;
    token.number = *number;
  } else if (const std::string* text = value.as_text()) {
    token.kind = JsonToken::Kind::Text;
    token.text = *text;
  } else if (value.is_array()) {
    token.kind = JsonToken::Kind::Array;
    // Opening a container pushes the position in it, which next_element() or next_member()
    // advances and finally pops. The tree must stay unchanged meanwhile, since raw pointers and
    // iterators into it are kept.
    open_.push_back({&value, {}, 0});
  } else if (const Json::Object* object = value.as_object()) {
    token.kind = JsonToken::Kind::Object;
    open_.push_back({&value, object->begin(), 0});
  } else {
    token.kind = JsonToken::Kind::Null;
  }
  return true;
}

// Nothing needs to be consumed here: the next step of the container points next_ at another value.
bool JsonValueSource::take_null() { return next_->is_null(); }

bool JsonValueSource::take_value(Json& value) {
  value = *next_;
  return true;
}

JsonSource::Step JsonValueSource::next_member(std::string_view& key) {
  // Fetched anew on each call, because taking a nested container pushes onto open_ and may move
  // its entries. A container must have been taken before, or the stack is empty.
  Open& open = open_.back();
  if (open.member == open.container->as_object()->end()) {
    open_.pop_back();
    return Step::End;
  }
  key = open.member->first;
  next_ = &open.member->second;
  ++open.member;
  return Step::Item;
}

JsonSource::Step JsonValueSource::next_element() {
  Open& open = open_.back();
  const Json::Array& array = *open.container->as_array();
  if (open.element == array.size()) {
    open_.pop_back();
    return Step::End;
  }
  next_ = &array[open.element++];
  return Step::Item;
}

}  // namespace zuno
