#pragma once

#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/record.h"

namespace zuno {

// The tables behind base/record.h. A record's field table stands in one .cpp file:
//
//   const JsonShape& json_shape(const LayerCfg*) {
//     static const RecordTable<LayerCfg> table("LayerCfg", {
//         required<&LayerCfg::cue>("cue"),
//         field<&LayerCfg::layout>("layout"),
//     });
//     return table;
//   }
//
// and the record's header declares `const JsonShape& json_shape(const LayerCfg*);`. A key missing in what is
// read leaves the member as a new record has it.
enum class FieldUse {
  Normal,         // always written
  Required,       // always written, and reading fails without it
  UnlessDefault,  // left out when it is as in a new record
  ReadOnly,       // of an older form
  WriteOnly,
};

struct FieldEntry {
  std::string_view name;
  FieldUse use;
  const JsonShape& (*shape)();  // asked for at use: records may hold themselves
  void* (*member)(void* record);
  bool (*same)(const void* a, const void* b);
  void (*copy)(const void* from, void* to);
};

template <class Record>
struct Field : FieldEntry {};

namespace detail {
template <class Record, class Member>
Record record_of(Member Record::*);
template <class Record, class Member>
Member member_of(Member Record::*);

template <auto Pointer>
constexpr auto make_field(std::string_view name, FieldUse use) {
  using Record = decltype(record_of(Pointer));
  using Member = decltype(member_of(Pointer));
  return Field<Record>{{name, use, shape_of<Member>,
                        [](void* record) -> void* { return &(static_cast<Record*>(record)->*Pointer); },
                        [](const void* a, const void* b) {
                          return static_cast<const Record*>(a)->*Pointer == static_cast<const Record*>(b)->*Pointer;
                        },
                        [](const void* from, void* to) {
                          static_cast<Record*>(to)->*Pointer = static_cast<const Record*>(from)->*Pointer;
                        }}};
}
}  // namespace detail

template <auto Pointer>
constexpr auto field(std::string_view name) { return detail::make_field<Pointer>(name, FieldUse::Normal); }
template <auto Pointer>
constexpr auto required(std::string_view name) { return detail::make_field<Pointer>(name, FieldUse::Required); }
template <auto Pointer>
constexpr auto unless_default(std::string_view name) {
  return detail::make_field<Pointer>(name, FieldUse::UnlessDefault);
}
template <auto Pointer>
constexpr auto read_only(std::string_view name) { return detail::make_field<Pointer>(name, FieldUse::ReadOnly); }
template <auto Pointer>
constexpr auto write_only(std::string_view name) { return detail::make_field<Pointer>(name, FieldUse::WriteOnly); }

// The part of a table that does not depend on the record's type.
class RecordShape : public JsonShape {
 public:
  static constexpr size_t max_fields = 256;

  void write(const void* record, JsonSink& out) const override;
  bool read(void* record, JsonSource& in) const override;
  void write_members(const void* record, JsonSink& out) const;

 protected:
  // `blank` is a new record; `prepare` fills one for reading whose construction alone does not.
  RecordShape(std::string_view name, const void* blank, void (*prepare)(void*));
  void add(const FieldEntry& field);

 private:
  bool read_object(void* record, JsonSource& in) const;
  bool read_array(void* record, JsonSource& in) const;

  std::string title_;  // "struct LayerCfg"
  const void* blank_;
  void (*prepare_)(void*);
  std::vector<FieldEntry> read_;  // in the order of the array form
  std::vector<FieldEntry> write_;
};

template <class Record>
class RecordTable final : public RecordShape {
 public:
  // A name with a blank in it ("struct variant VideoOp::Seek") is taken whole into messages.
  template <std::derived_from<Field<Record>> Entry, size_t count>
  RecordTable(std::string_view name, const Entry (&fields)[count], void (*prepare)(void*) = nullptr)
      : RecordShape(name, &blank_, prepare) {
    static_assert(count <= max_fields);
    for (const Field<Record>& field : fields) add(field);
  }
  // A record without fields.
  explicit RecordTable(std::string_view name) : RecordShape(name, &blank_, nullptr) {}

 private:
  const Record blank_{};
};

// An enumeration whose values count from 0, with their names in order.
class EnumTable final : public JsonShape {
 public:
  EnumTable(std::initializer_list<std::string_view> names) : names_(names) {}
  void write(const void* value, JsonSink& out) const override;
  bool read(void* value, JsonSource& in) const override;

  std::string_view name(int value) const { return names_.at(static_cast<size_t>(value)); }
  // -1 when there is none.
  int value(std::string_view name) const;
  // The reason of a failure: the name, and those accepted.
  std::string unknown(std::string_view name) const;

 private:
  std::vector<std::string_view> names_;
};

// One of several records, told apart by a tag: in JSON an object of the tag and the record's fields. As a
// command argument also an array that begins with the tag's value.
class VariantShape : public JsonShape {
 public:
  void write(const void* value, JsonSink& out) const override;
  bool read(void* value, JsonSource& in) const override;

 protected:
  struct Choice {
    const JsonShape& (*record)();
    void* (*emplace)(void* value);
  };
  VariantShape(std::string_view name, std::string_view tag, EnumTable names, std::vector<Choice> choices)
      : name_(name), tag_(tag), names_(std::move(names)), choices_(std::move(choices)) {}
  virtual std::pair<int, const void*> held(const void* value) const = 0;

 private:
  const RecordShape& record(int choice) const;

  std::string_view name_, tag_;
  EnumTable names_;
  std::vector<Choice> choices_;
};

template <class Value>
class VariantTable;
template <class... Records>
class VariantTable<std::variant<Records...>> final : public VariantShape {
  using Value = std::variant<Records...>;

 public:
  // One name for each alternative, in their order; each alternative has a RecordTable.
  VariantTable(std::string_view name, std::string_view tag, std::initializer_list<std::string_view> names)
      : VariantShape(name, tag, EnumTable(names),
                     {Choice{detail::shape_of<Records>, [](void* value) -> void* {
                               return &static_cast<Value*>(value)->template emplace<Records>();
                             }}...}) {}

 private:
  std::pair<int, const void*> held(const void* value) const override {
    const Value& variant = *static_cast<const Value*>(value);
    return {static_cast<int>(variant.index()),
            std::visit([](const auto& record) -> const void* { return &record; }, variant)};
  }
};

}  // namespace zuno
