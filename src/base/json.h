#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "base/result.h"

namespace zuno {

class JsonShape;  // base/record.h

// A JSON value. Integers keep their kind and their exact value (100 and 100.0 are different things), and the
// keys of an object are unique and in ascending byte order; of a key read twice the later value stays.
class Json {
 public:
  using Array = std::vector<Json>;
  using Object = std::map<std::string, Json, std::less<>>;

  Json() noexcept;  // null
  // Defined out of line: everyone who makes values would otherwise carry this code.
  ~Json();
  Json(const Json& other);
  Json(Json&& other) noexcept;
  Json& operator=(const Json& other);
  Json& operator=(Json&& other) noexcept;
  Json(std::nullptr_t) : Json() {}
  Json(bool value) : value_(value) {}
  Json(double value) : value_(value) {}
  Json(float value) : value_(static_cast<double>(value)) {}
  Json(std::string value) : value_(std::move(value)) {}
  Json(std::string_view value) : value_(std::string(value)) {}
  Json(const char* value) : value_(std::string(value)) {}
  Json(Array value) : value_(std::move(value)) {}
  Json(Object value) : value_(std::move(value)) {}
  template <std::integral T>
    requires(!std::same_as<T, bool>)
  Json(T value) {
    if (std::is_signed_v<T> && value < T{}) {
      value_ = static_cast<int64_t>(value);
    } else {
      value_ = static_cast<uint64_t>(value);
    }
  }
  template <class T>
  Json(const std::vector<T>& list)
    requires(!std::same_as<T, Json>)
      : value_(Array(list.begin(), list.end())) {}

  bool is_null() const { return std::holds_alternative<std::monostate>(value_); }
  bool is_object() const { return std::holds_alternative<Object>(value_); }
  bool is_array() const { return std::holds_alternative<Array>(value_); }

  // The value when it has that kind, else null. Negative integers are int64, all others uint64.
  const bool* as_bool() const { return std::get_if<bool>(&value_); }
  const uint64_t* as_unsigned() const { return std::get_if<uint64_t>(&value_); }
  const int64_t* as_negative() const { return std::get_if<int64_t>(&value_); }
  const double* as_float() const { return std::get_if<double>(&value_); }
  const std::string* as_text() const { return std::get_if<std::string>(&value_); }
  const Array* as_array() const { return std::get_if<Array>(&value_); }
  const Object* as_object() const { return std::get_if<Object>(&value_); }
  Array* as_array() { return std::get_if<Array>(&value_); }
  Object* as_object() { return std::get_if<Object>(&value_); }

  // A member of an object, a null value when there is none (or this is no object).
  const Json& operator[](std::string_view key) const;
  const Json* find(std::string_view key) const;
  // The member for writing; makes this an object first when it is not.
  Json& operator[](std::string_view key);

  // What a reader that does not care about the kind wants: the value or the stand-in.
  double number_or(double other) const;
  bool bool_or(bool other) const;
  std::string text_or(std::string_view other) const;

  // Compact text: no blanks, keys in byte order, floats in their shortest form, null for what is not finite.
  std::string dump() const;

  bool operator==(const Json& other) const;

 private:
  std::variant<std::monostate, bool, uint64_t, int64_t, double, std::string, Array, Object> value_;
};

// One document. Containers may be nested 128 deep. The reason of a failure ends in " at line … column …".
Result<Json> parse_json(std::string_view text);

// Pieces for those who write JSON text in an order of their own.
void append_json_string(std::string& out, std::string_view text);
void append_json_float(std::string& out, double value);
void append_json_float(std::string& out, float value);

}  // namespace zuno
