#include "base/record.h"

#include <fmt/format.h>

#include <bitset>
#include <limits>
#include <utility>

#include "base/geometry.h"
#include "base/json_io.h"
#include "base/record_table.h"
#include "base/uuid.h"

namespace zuno {

namespace {

// Files nest their own containers around values that came in through parse_json; what was accepted there must
// read back from here.
constexpr size_t file_depth_limit = 128 + 8;

class BoolShape final : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override { out.boolean(*static_cast<const bool*>(value)); }
  bool read(void* value, JsonSource& in) const override {
    JsonToken token;
    if (!in.take(token)) return false;
    if (token.kind != JsonToken::Kind::Boolean) return in.invalid_type(token, "a boolean");
    *static_cast<bool*>(value) = token.flag;
    return true;
  }
};

template <class Integer>
class IntegerShape final : public JsonShape {
 public:
  explicit IntegerShape(std::string_view name) : name_(name) {}
  void write(const void* value, JsonSink& out) const override {
    const Integer number = *static_cast<const Integer*>(value);
    if (number < 0) {
      out.negative(static_cast<int64_t>(number));
    } else {
      out.integer(static_cast<uint64_t>(number));
    }
  }
  bool read(void* value, JsonSource& in) const override {
    JsonToken token;
    if (!in.take(token)) return false;
    Integer& number = *static_cast<Integer*>(value);
    if (token.kind == JsonToken::Kind::Unsigned) {
      if (!std::in_range<Integer>(token.whole)) return in.invalid_value(token, name_);
      number = static_cast<Integer>(token.whole);
    } else if (token.kind == JsonToken::Kind::Negative) {
      if (!std::in_range<Integer>(token.below_zero)) return in.invalid_value(token, name_);
      number = static_cast<Integer>(token.below_zero);
    } else {
      return in.invalid_type(token, name_);
    }
    return true;
  }

 private:
  std::string_view name_;
};

template <class Float>
class FloatShape final : public JsonShape {
 public:
  explicit FloatShape(std::string_view name) : name_(name) {}
  void write(const void* value, JsonSink& out) const override { out.number(*static_cast<const Float*>(value)); }
  bool read(void* value, JsonSource& in) const override {
    JsonToken token;
    if (!in.take(token)) return false;
    Float& number = *static_cast<Float*>(value);
    if (token.kind == JsonToken::Kind::Unsigned) {
      number = static_cast<Float>(token.whole);
    } else if (token.kind == JsonToken::Kind::Negative) {
      number = static_cast<Float>(token.below_zero);
    } else if (token.kind != JsonToken::Kind::Float) {
      return in.invalid_type(token, name_);
    } else if (!token.digits.empty()) {
      number = json_number<Float>(token.digits);
    } else {
      // What lies beyond the range is held as the largest finite value, which can be written again.
      const double limit = std::numeric_limits<Float>::max();
      number = static_cast<Float>(token.number > limit ? limit : token.number < -limit ? -limit : token.number);
    }
    return true;
  }

 private:
  std::string_view name_;
};

class TextShape final : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override { out.text(*static_cast<const std::string*>(value)); }
  bool read(void* value, JsonSource& in) const override {
    JsonToken token;
    if (!in.take(token)) return false;
    if (token.kind != JsonToken::Kind::Text) return in.invalid_type(token, "a string");
    *static_cast<std::string*>(value) = std::move(token.text);
    return true;
  }
};

class UuidShape final : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override { out.text(static_cast<const Uuid*>(value)->text()); }
  bool read(void* value, JsonSource& in) const override {
    JsonToken token;
    if (!in.take(token)) return false;
    if (token.kind != JsonToken::Kind::Text) return in.invalid_type(token, "a formatted UUID string");
    auto id = parse_uuid(token.text);
    if (!id) return in.fail(id.error().text);
    *static_cast<Uuid*>(value) = *id;
    return true;
  }
};

class JsonAsItIs final : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override { out.value(*static_cast<const Json*>(value)); }
  bool read(void* value, JsonSource& in) const override { return in.take_value(*static_cast<Json*>(value)); }
};

class RectShape final : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override {
    const Rect& rect = *static_cast<const Rect*>(value);
    const std::vector sides{rect.x, rect.y, rect.w, rect.h};
    detail::shape_of<std::vector<int32_t>>().write(&sides, out);
  }
  bool read(void* value, JsonSource& in) const override {
    std::vector<int32_t> sides;
    if (!detail::shape_of<std::vector<int32_t>>().read(&sides, in)) return false;
    if (sides.size() != 4) return in.fail(fmt::format("invalid length {}, expected an array of length 4", sides.size()));
    *static_cast<Rect*>(value) = {sides[0], sides[1], sides[2], sides[3]};
    return true;
  }
};

}  // namespace

const JsonShape& json_shape(const bool*) {
  static const BoolShape shape;
  return shape;
}
const JsonShape& json_shape(const uint8_t*) {
  static const IntegerShape<uint8_t> shape("u8");
  return shape;
}
const JsonShape& json_shape(const uint16_t*) {
  static const IntegerShape<uint16_t> shape("u16");
  return shape;
}
const JsonShape& json_shape(const uint32_t*) {
  static const IntegerShape<uint32_t> shape("u32");
  return shape;
}
const JsonShape& json_shape(const uint64_t*) {
  static const IntegerShape<uint64_t> shape("u64");
  return shape;
}
const JsonShape& json_shape(const int32_t*) {
  static const IntegerShape<int32_t> shape("i32");
  return shape;
}
const JsonShape& json_shape(const int64_t*) {
  static const IntegerShape<int64_t> shape("i64");
  return shape;
}
const JsonShape& json_shape(const float*) {
  static const FloatShape<float> shape("f32");
  return shape;
}
const JsonShape& json_shape(const double*) {
  static const FloatShape<double> shape("f64");
  return shape;
}
const JsonShape& json_shape(const std::string*) {
  static const TextShape shape;
  return shape;
}
const JsonShape& json_shape(const Uuid*) {
  static const UuidShape shape;
  return shape;
}
const JsonShape& json_shape(const Rect*) {
  static const RectShape shape;
  return shape;
}
const JsonShape& json_shape(const Json*) {
  static const JsonAsItIs shape;
  return shape;
}

// --- records

RecordShape::RecordShape(std::string_view name, const void* blank, void (*prepare)(void*))
    : title_(name.contains(' ') ? std::string(name) : fmt::format("struct {}", name)), blank_(blank), prepare_(prepare) {}

void RecordShape::add(const FieldEntry& field) {
  if (field.use != FieldUse::WriteOnly) read_.push_back(field);
  if (field.use != FieldUse::ReadOnly) write_.push_back(field);
}

void RecordShape::write(const void* record, JsonSink& out) const {
  out.begin_object();
  write_members(record, out);
  out.end_object();
}

void RecordShape::write_members(const void* record, JsonSink& out) const {
  for (const FieldEntry& field : write_) {
    if (field.use == FieldUse::UnlessDefault && field.same(record, blank_)) continue;
    out.key(field.name);
    field.shape().write(field.member(const_cast<void*>(record)), out);
  }
}

bool RecordShape::read(void* record, JsonSource& in) const {
  JsonToken token;
  if (!in.take(token)) return false;
  if (prepare_) prepare_(record);
  if (token.kind == JsonToken::Kind::Object) return read_object(record, in);
  if (token.kind == JsonToken::Kind::Array && in.is_argument()) return read_array(record, in);
  return in.invalid_type(token, title_);
}

bool RecordShape::read_object(void* record, JsonSource& in) const {
  std::bitset<max_fields> seen;
  size_t expected = 0;  // most objects have their keys in declared order
  for (;;) {
    std::string_view key;
    const JsonSource::Step step = in.next_member(key);
    if (step == JsonSource::Step::Failed) return false;
    if (step == JsonSource::Step::End) break;
    size_t at = expected;
    if (at >= read_.size() || read_[at].name != key) {
      for (at = 0; at < read_.size() && read_[at].name != key; ++at) {}
    }
    if (at == read_.size()) {
      if (!in.skip()) return false;
      continue;
    }
    if (seen.test(at)) return in.fail(fmt::format("duplicate field `{}`", key));
    seen.set(at);
    expected = at + 1;
    if (!read_[at].shape().read(read_[at].member(record), in)) return false;
  }
  for (size_t i = 0; i < read_.size(); ++i) {
    if (read_[i].use == FieldUse::Required && !seen.test(i)) return in.fail(fmt::format("missing field `{}`", read_[i].name));
  }
  return true;
}

bool RecordShape::read_array(void* record, JsonSource& in) const {
  size_t count = 0;
  for (;; ++count) {
    const JsonSource::Step step = in.next_element();
    if (step == JsonSource::Step::Failed) return false;
    if (step == JsonSource::Step::End) break;
    if (count < read_.size()) {
      if (!read_[count].shape().read(read_[count].member(record), in)) return false;
    } else if (!in.skip()) {
      return false;
    }
  }
  if (count > read_.size()) return in.fail(fmt::format("invalid length {}, expected fewer elements in array", count));
  for (size_t i = count; i < read_.size(); ++i) {
    if (read_[i].use != FieldUse::Required) continue;
    return in.fail(fmt::format("invalid length {}, expected {} with {} element{}", count, title_, read_.size(),
                               read_.size() == 1 ? "" : "s"));
  }
  return true;
}

// --- enumerations

int EnumTable::value(std::string_view name) const {
  for (size_t i = 0; i < names_.size(); ++i) {
    if (names_[i] == name) return static_cast<int>(i);
  }
  return -1;
}

std::string EnumTable::unknown(std::string_view name) const {
  std::string accepted = names_.size() > 2 ? "one of " : "";
  for (size_t i = 0; i < names_.size(); ++i) {
    if (i > 0) accepted += names_.size() == 2 ? " or " : ", ";
    accepted += fmt::format("`{}`", names_[i]);
  }
  return fmt::format("unknown variant `{}`, expected {}", name, accepted);
}

void EnumTable::write(const void* value, JsonSink& out) const { out.text(name(*static_cast<const int*>(value))); }

bool EnumTable::read(void* value, JsonSource& in) const {
  JsonToken token;
  if (!in.take(token)) return false;
  std::string_view name = token.text;
  if (token.kind == JsonToken::Kind::Object && in.is_argument()) {
    Json only;
    std::string_view key;
    size_t count = 0;
    while (in.next_member(key) == JsonSource::Step::Item) {
      if (++count == 1) name = key;
      if (!in.take_value(only)) return false;
    }
    if (count != 1) return in.fail("invalid value: map, expected map with a single key");
    if (!only.is_null() && this->value(name) >= 0) {
      JsonToken found;
      JsonValueSource(only).take(found);
      return in.invalid_type(found, "unit");
    }
  } else if (token.kind != JsonToken::Kind::Text) {
    return in.invalid_type(token, in.is_argument() ? "string or map" : "a string");
  }
  const int found = this->value(name);
  if (found < 0) return in.fail(unknown(name));
  *static_cast<int*>(value) = found;
  return true;
}

std::string_view enum_name(const JsonShape& names, int value) { return static_cast<const EnumTable&>(names).name(value); }

// --- variants

const RecordShape& VariantShape::record(int choice) const {
  return static_cast<const RecordShape&>(choices_[static_cast<size_t>(choice)].record());
}

void VariantShape::write(const void* value, JsonSink& out) const {
  const auto [choice, held_record] = held(value);
  out.begin_object();
  out.key(tag_);
  out.text(names_.name(choice));
  record(choice).write_members(held_record, out);
  out.end_object();
}

bool VariantShape::read(void* value, JsonSource& in) const {
  Json whole;
  if (!in.take_value(whole)) return false;
  JsonToken found;
  const Json* tag = whole.find(tag_);
  Json::Array* array = whole.as_array();
  if (array) {
    if (!array->empty()) tag = &array->front();
  } else if (!whole.is_object()) {
    JsonValueSource(whole).take(found);
    return in.invalid_type(found, fmt::format("internally tagged enum {}", name_));
  }
  if (!tag) return in.fail(fmt::format("missing field `{}`", tag_));
  JsonValueSource(*tag).take(found);
  if (found.kind != JsonToken::Kind::Text) return in.invalid_type(found, "variant identifier");
  const int choice = names_.value(found.text);
  if (choice < 0) return in.fail(names_.unknown(found.text));
  if (array) array->erase(array->begin());
  JsonValueSource content(whole);
  return record(choice).read(choices_[static_cast<size_t>(choice)].emplace(value), content) || in.fail(content.reason());
}

// --- the five forms, lists and maps

namespace detail {

std::string to_text(const JsonShape& shape, const void* value, bool file) {
  std::string text;
  JsonTextSink sink(text, file ? JsonTextSink::Style::File : JsonTextSink::Style::Compact);
  shape.write(value, sink);
  return text;
}

Json to_json(const JsonShape& shape, const void* value) {
  JsonValueSink sink;
  shape.write(value, sink);
  return sink.take();
}

Result<> from_text(const JsonShape& shape, void* value, std::string_view text) {
  JsonTextSource source(text, file_depth_limit);
  if (!shape.read(value, source) || !source.finish()) return fail(source.reason());
  return {};
}

Result<> from_json(const JsonShape& shape, void* value, const Json& json) {
  JsonValueSource source(json);
  if (!shape.read(value, source)) return fail(source.reason());
  return {};
}

bool take_null(JsonSource& in) { return in.take_null(); }
void write_null(JsonSink& out) { out.null(); }

void write_list(JsonSink& out, size_t size, const void* list, const void* (*element)(const void*, size_t),
                const JsonShape& shape) {
  constexpr size_t sample = 16;  // tells how long the text of a long list becomes
  const size_t start = out.size();
  out.begin_array();
  for (size_t i = 0; i < size; ++i) {
    if (i == sample && size > 4 * sample) out.make_room((out.size() - start) * (size / sample) * 9 / 8);
    shape.write(element(list, i), out);
  }
  out.end_array();
}

bool read_list(JsonSource& in, void* list, void* (*append)(void*), const JsonShape& shape) {
  JsonToken token;
  if (!in.take(token)) return false;
  if (token.kind != JsonToken::Kind::Array) return in.invalid_type(token, "a sequence");
  for (;;) {
    const JsonSource::Step step = in.next_element();
    if (step != JsonSource::Step::Item) return step == JsonSource::Step::End;
    if (!shape.read(append(list), in)) return false;
  }
}

void begin_map(JsonSink& out) { out.begin_object(); }
void write_map_key(JsonSink& out, const JsonShape& names, int key) { out.key(enum_name(names, key)); }
void end_map(JsonSink& out) { out.end_object(); }

bool read_map(JsonSource& in, void* map, const JsonShape& names, void* (*place)(void*, int), const JsonShape& shape) {
  JsonToken token;
  if (!in.take(token)) return false;
  if (token.kind != JsonToken::Kind::Object) return in.invalid_type(token, "a map");
  for (;;) {
    std::string_view key;
    const JsonSource::Step step = in.next_member(key);
    if (step != JsonSource::Step::Item) return step == JsonSource::Step::End;
    const int found = static_cast<const EnumTable&>(names).value(key);
    if (found < 0) return in.fail(static_cast<const EnumTable&>(names).unknown(key));
    if (!shape.read(place(map, found), in)) return false;
  }
}

}  // namespace detail

}  // namespace zuno
