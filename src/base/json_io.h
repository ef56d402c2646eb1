#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"

namespace zuno {

// Takes JSON piece by piece in the order it is to stand; behind it grows a text or a value. What is not finite
// becomes null, or the nearest finite number where the text must read back.
class JsonSink {
 public:
  virtual ~JsonSink() = default;
  virtual void null() = 0;
  virtual void boolean(bool value) = 0;
  virtual void integer(uint64_t value) = 0;
  virtual void negative(int64_t value) = 0;  // below zero
  virtual void number(float value) = 0;
  virtual void number(double value) = 0;
  virtual void text(std::string_view value) = 0;
  virtual void begin_object() = 0;
  virtual void key(std::string_view key) = 0;
  virtual void end_object() = 0;
  virtual void begin_array() = 0;
  virtual void end_array() = 0;
  virtual void value(const Json& value) = 0;

  // Bytes of text so far, and room for more to come: growing by doubling costs as much as writing.
  virtual size_t size() const { return 0; }
  virtual void make_room(size_t) {}
};

class JsonTextSink final : public JsonSink {
 public:
  enum class Style { Compact, File };
  JsonTextSink(std::string& out, Style style) : out_(out), file_(style == Style::File) {}

  void null() override;
  void boolean(bool value) override;
  void integer(uint64_t value) override;
  void negative(int64_t value) override;
  void number(float value) override;
  void number(double value) override;
  void text(std::string_view value) override;
  void begin_object() override { begin('{'); }
  void key(std::string_view key) override;
  void end_object() override { end('}'); }
  void begin_array() override { begin('['); }
  void end_array() override { end(']'); }
  void value(const Json& value) override;
  size_t size() const override { return out_.size(); }
  void make_room(size_t bytes) override { out_.reserve(out_.size() + bytes); }

 private:
  void before_value();
  void separate();
  void new_line();
  void begin(char bracket);
  void end(char bracket);

  std::string& out_;
  const bool file_;  // indented, and finite numbers only
  size_t depth_ = 0;
  bool first_ = true;       // nothing stands yet in the innermost container
  bool after_key_ = false;  // the next value belongs to a key
};

class JsonValueSink final : public JsonSink {
 public:
  void null() override { place({}); }
  void boolean(bool value) override { place(value); }
  void integer(uint64_t value) override { place(value); }
  void negative(int64_t value) override { place(value); }
  void number(float value) override { number(static_cast<double>(value)); }
  void number(double value) override;
  void text(std::string_view value) override;
  void begin_object() override { open_.push_back(place(Json::Object{})); }
  void key(std::string_view key) override { key_ = key; }
  void end_object() override { open_.pop_back(); }
  void begin_array() override { open_.push_back(place(Json::Array{})); }
  void end_array() override { open_.pop_back(); }
  void value(const Json& value) override { place(value); }

  Json take() { return std::move(root_); }

 private:
  Json* place(Json value);

  Json root_;
  std::vector<Json*> open_;
  std::string key_;
};

// What stands next in a JsonSource. Scalars come whole, of a container only its beginning.
struct JsonToken {
  enum class Kind { Null, Boolean, Unsigned, Negative, Float, Text, Array, Object };
  Kind kind = Kind::Null;
  bool flag = false;
  uint64_t whole = 0;
  int64_t below_zero = 0;
  double number = 0;
  std::string_view digits;  // of a number read from text: a 32-bit float is to be rounded only once
  std::string text;

  double as_double() const;  // of a Float
  // As the reasons of failures name it: "integer `5`", "map".
  std::string description() const;
};

// The nearest value to a JSON number; beyond the range the largest finite one.
template <class Float>
Float json_number(std::string_view digits);

// Hands out JSON piece by piece, from text or from a value. A call that answers false (or Step::Failed) has
// left its reason in the source, and reading ends there.
class JsonSource {
 public:
  enum class Step { Item, End, Failed };

  virtual ~JsonSource() = default;
  virtual bool take(JsonToken& token) = 0;
  // Takes a null when one stands next.
  virtual bool take_null() = 0;
  // The next value whole.
  virtual bool take_value(Json& value) = 0;
  virtual bool skip() = 0;
  // After take() gave the beginning of a container: on to its next member or element. The key is good until
  // the next call of any kind.
  virtual Step next_member(std::string_view& key) = 0;
  virtual Step next_element() = 0;

  // A command argument may hold a record as an array and an enumeration as an object, a file may not; in a
  // file a key given twice is an error.
  virtual bool is_argument() const = 0;

  bool fail(std::string reason);
  bool invalid_type(const JsonToken& found, std::string_view expected);
  bool invalid_value(const JsonToken& found, std::string_view expected);
  const std::string& reason() const { return reason_; }

 protected:
  // What is added to the reason: the place where reading stopped.
  virtual std::string place() const { return {}; }

 private:
  std::string reason_;
};

class JsonTextSource final : public JsonSource {
 public:
  // With `unique_keys` also whole values refuse a key given twice; else the later one stays.
  JsonTextSource(std::string_view text, size_t depth_limit, bool unique_keys = false)
      : text_(text), depth_limit_(depth_limit), unique_keys_(unique_keys) {}

  bool take(JsonToken& token) override;
  bool take_null() override;
  bool take_value(Json& value) override;
  bool skip() override;
  Step next_member(std::string_view& key) override;
  Step next_element() override;
  bool is_argument() const override { return false; }

  // Nothing but white space follows the document.
  bool finish();

 private:
  std::string place() const override;
  void skip_space();
  bool literal(std::string_view word);
  bool take_number(JsonToken& token);
  // The text between quotes: a piece of the source itself, or `buffer` when it held escapes.
  bool take_string(std::string_view& text, std::string& buffer);
  bool take_escape(std::string& out);
  bool take_hex(uint32_t& unit);
  Step next(char closing);

  std::string_view text_;
  const size_t depth_limit_;
  const bool unique_keys_;
  size_t at_ = 0;
  size_t depth_ = 0;
  bool first_ = true;  // nothing was read yet of the innermost container
  std::string key_buffer_;
};

// What a page passes with a call. Unlike a file from elsewhere, it may not give a key twice.
Result<Json> parse_arguments(std::string_view text);

class JsonValueSource final : public JsonSource {
 public:
  explicit JsonValueSource(const Json& value) : next_(&value) {}

  bool take(JsonToken& token) override;
  bool take_null() override;
  bool take_value(Json& value) override;
  bool skip() override { return true; }
  Step next_member(std::string_view& key) override;
  Step next_element() override;
  bool is_argument() const override { return true; }

 private:
  struct Open {
    const Json* container;
    Json::Object::const_iterator member;
    size_t element = 0;
  };
  const Json* next_;
  std::vector<Open> open_;
};

}  // namespace zuno
