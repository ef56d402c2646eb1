/*
 * Turns a JSON text into a table. The parsed document yields an array of records, RecordReader
 * flattens these one by one into cells under dotted names, and NamedRows gives the names their
 * columns. The records are pointed to inside the parsed document, so it has to live until the last
 * of them is read.
 */
#include <algorithm>

#include "base/json.h"
#include "base/text.h"
#include "data/text_tables.h"

namespace zuno {

namespace {

// Nested names add up to long paths: what a document may cost, beyond what any real one does.
constexpr size_t max_path_text = 512 << 20;

// Nested lists run together: [1, [2, 3]] gives "1, 2, 3". An object inside a list is written out
// as JSON.
std::string cell_text(const Json& value) {
  if (value.is_null()) return "";
  if (const std::string* text = value.as_text()) return *text;
  const Json::Array* list = value.as_array();
  if (!list) return value.dump();
  std::string joined;
  for (size_t i = 0; i < list->size(); ++i) {
    if (i) joined += ", ";
    joined += cell_text((*list)[i]);
  }
  return joined;
}

// A tie goes to the array met first, as a later one must be larger to replace it. An array without
// an object is passed over, but its first 50 elements are still searched.
const Json::Array* find_records(const Json& value, const Json::Array* best = nullptr) {
  if (const Json::Array* list = value.as_array()) {
    const bool has_object = std::ranges::any_of(*list, &Json::is_object);
    if (has_object && (!best || best->size() < list->size())) best = list;
    for (size_t i = 0; i < list->size() && i < 50; ++i) best = find_records((*list)[i], best);
  } else if (const Json::Object* object = value.as_object()) {
    for (const auto& [name, member] : *object) best = find_records(member, best);
  }
  return best;
}

class RecordReader {
 public:
  Result<> add(const Json& record) {
    rows_.begin_row();
    flatten(record);
    if (path_text_ > max_path_text) return std::unexpected(source_too_large());
    return {};
  }
  Result<DataTable> finish() && { return std::move(rows_).finish(); }

 private:
  void flatten(const Json& value) {
    if (path_text_ > max_path_text) return;
    if (const Json::Object* object = value.as_object()) {
      const size_t length = path_.size();
      for (const auto& [name, member] : *object) {
        if (length) path_ += '.';
        path_ += name;
        // The path is shared by the whole descent: from "a", member "b" makes "a.b", and the
        // resize then leaves "a" for the next member.
        flatten(member);
        path_.resize(length);
      }
      return;
    }
    path_text_ += path_.size();
    bool is_new = false;
    std::string* cell = rows_.cell(path_.empty() ? std::string_view("value") : path_, is_new);
    // Two routes can lead to one name, as with a member "a.b" and a member "b" within "a"; the
    // first to come keeps the cell.
    if (cell && is_new) *cell = cell_text(value);
  }

  NamedRows rows_;
  std::string path_;
  size_t path_text_ = 0;
};

}  // namespace

Result<DataTable> parse_json_table(std::string_view text) {
  auto document = parse_json(text);
  if (!document) {
    return fail(trf("Invalid JSON: {}", "JSON không hợp lệ: {}", document.error().full()));
  }
  const Json::Array* records = document->as_array();
  if (!records || records->empty()) records = find_records(*document);
  RecordReader reader;
  if (!records) {
    TRY(reader.add(*document));
  } else {
    for (size_t i = 0; i < records->size() && i < TableRows::max_rows; ++i) TRY(reader.add((*records)[i]));
  }
  return std::move(reader).finish();
}

}  // namespace zuno
