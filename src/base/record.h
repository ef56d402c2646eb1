#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

namespace zuno {

class JsonSink;
class JsonSource;
struct Uuid;
struct Rect;

// How values of one type are written as JSON and read from it. Every record and enumeration has one, made from
// its single field table (base/record_table.h) and found through `json_shape(const T*)`, which stands beside
// the type. All five forms below come from it.
class JsonShape {
 public:
  virtual ~JsonShape() = default;
  virtual void write(const void* value, JsonSink& out) const = 0;
  // `value` is freshly made. False: the reason is in the source.
  virtual bool read(void* value, JsonSource& in) const = 0;
};

const JsonShape& json_shape(const bool*);
const JsonShape& json_shape(const uint8_t*);
const JsonShape& json_shape(const uint16_t*);
const JsonShape& json_shape(const uint32_t*);
const JsonShape& json_shape(const uint64_t*);
const JsonShape& json_shape(const int32_t*);
const JsonShape& json_shape(const int64_t*);
const JsonShape& json_shape(const float*);
const JsonShape& json_shape(const double*);
const JsonShape& json_shape(const std::string*);
const JsonShape& json_shape(const Uuid*);
const JsonShape& json_shape(const Rect*);  // [x, y, w, h]
const JsonShape& json_shape(const Json*);
template <class T>
const JsonShape& json_shape(const std::optional<T>*);
template <class T>
const JsonShape& json_shape(const std::vector<T>*);
template <class T>
const JsonShape& json_shape(const std::shared_ptr<const T>*);
template <class Key, class T>
const JsonShape& json_shape(const std::map<Key, T>*);  // Key is an enumeration

namespace detail {
std::string to_text(const JsonShape& shape, const void* value, bool file);
Json to_json(const JsonShape& shape, const void* value);
Result<> from_text(const JsonShape& shape, void* value, std::string_view text);
Result<> from_json(const JsonShape& shape, void* value, const Json& json);

template <class T>
const JsonShape& shape_of() {
  return json_shape(static_cast<const T*>(nullptr));
}
}  // namespace detail

// Indented, keys in declared order: the text of a file. Floats that are not finite are written as finite ones,
// so that every file reads back.
template <class Record>
std::string record_to_file_text(const Record& record) {
  return detail::to_text(detail::shape_of<Record>(), &record, true);
}

// Compact, keys in declared order: what the pages get.
template <class Record>
std::string record_to_text(const Record& record) {
  return detail::to_text(detail::shape_of<Record>(), &record, false);
}

// A value whose objects have sorted keys; 32-bit floats are widened.
template <class Record>
Json record_to_json(const Record& record) {
  return detail::to_json(detail::shape_of<Record>(), &record);
}

// Reads the text of a file: objects only, exact reasons with line and column.
template <class Record>
Result<Record> record_from_text(std::string_view text) {
  Record record{};
  if (auto read = detail::from_text(detail::shape_of<Record>(), &record, text); !read) {
    return std::unexpected(std::move(read.error()));
  }
  return record;
}

// Reads an argument of a page command: an object, or an array in field order.
template <class Record>
Result<Record> record_from_json(const Json& value) {
  Record record{};
  if (auto read = detail::from_json(detail::shape_of<Record>(), &record, value); !read) {
    return std::unexpected(std::move(read.error()));
  }
  return record;
}

// The JSON name of an enumeration's value.
std::string_view enum_name(const JsonShape& names, int value);
template <class Enum>
std::string_view enum_name(Enum value) {
  return enum_name(detail::shape_of<Enum>(), static_cast<int>(value));
}

// --- what stands behind lists, optional values and maps

namespace detail {

// Calls on source and sink that the templates below need, kept out of this header.
bool take_null(JsonSource& in);
void write_null(JsonSink& out);
void write_list(JsonSink& out, size_t size, const void* list, const void* (*element)(const void*, size_t),
                const JsonShape& shape);
bool read_list(JsonSource& in, void* list, void* (*append)(void*), const JsonShape& shape);
void begin_map(JsonSink& out);
void write_map_key(JsonSink& out, const JsonShape& names, int key);
void end_map(JsonSink& out);
bool read_map(JsonSource& in, void* map, const JsonShape& names, void* (*place)(void*, int), const JsonShape& shape);

template <class T>
class OptionalShape final : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override {
    const auto& held = *static_cast<const std::optional<T>*>(value);
    held ? shape_of<T>().write(&*held, out) : write_null(out);
  }
  bool read(void* value, JsonSource& in) const override {
    auto& held = *static_cast<std::optional<T>*>(value);
    held.reset();
    return take_null(in) || shape_of<T>().read(&held.emplace(), in);
  }
};

template <class T>
class ListShape final : public JsonShape {
  using List = std::vector<T>;

 public:
  void write(const void* value, JsonSink& out) const override {
    auto element = [](const void* list, size_t i) -> const void* { return &(*static_cast<const List*>(list))[i]; };
    write_list(out, static_cast<const List*>(value)->size(), value, element, shape_of<T>());
  }
  bool read(void* value, JsonSource& in) const override {
    static_cast<List*>(value)->clear();
    auto append = [](void* list) -> void* { return &static_cast<List*>(list)->emplace_back(); };
    return read_list(in, value, append, shape_of<T>());
  }
};

// Never null once read; a null pointer is written as null.
template <class T>
class SharedShape final : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override {
    const auto& held = *static_cast<const std::shared_ptr<const T>*>(value);
    held ? shape_of<T>().write(held.get(), out) : write_null(out);
  }
  bool read(void* value, JsonSource& in) const override {
    auto fresh = std::make_shared<T>();
    if (!shape_of<T>().read(fresh.get(), in)) return false;
    *static_cast<std::shared_ptr<const T>*>(value) = std::move(fresh);
    return true;
  }
};

template <class Key, class T>
class MapShape final : public JsonShape {
  using Map = std::map<Key, T>;

 public:
  void write(const void* value, JsonSink& out) const override {
    begin_map(out);
    for (const auto& [key, member] : *static_cast<const Map*>(value)) {
      write_map_key(out, shape_of<Key>(), static_cast<int>(key));
      shape_of<T>().write(&member, out);
    }
    end_map(out);
  }
  bool read(void* value, JsonSource& in) const override {
    static_cast<Map*>(value)->clear();
    auto place = [](void* map, int key) -> void* {
      T& member = (*static_cast<Map*>(map))[static_cast<Key>(key)];
      member = T{};  // of a key given twice the later value stays
      return &member;
    };
    return read_map(in, value, shape_of<Key>(), place, shape_of<T>());
  }
};

}  // namespace detail

template <class T>
const JsonShape& json_shape(const std::optional<T>*) {
  static const detail::OptionalShape<T> shape;
  return shape;
}
template <class T>
const JsonShape& json_shape(const std::vector<T>*) {
  static const detail::ListShape<T> shape;
  return shape;
}
template <class T>
const JsonShape& json_shape(const std::shared_ptr<const T>*) {
  static const detail::SharedShape<T> shape;
  return shape;
}
template <class Key, class T>
const JsonShape& json_shape(const std::map<Key, T>*) {
  static const detail::MapShape<Key, T> shape;
  return shape;
}

}  // namespace zuno
