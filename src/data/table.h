#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace zuno {

using TableRow = std::vector<std::string>;

// What titles are filled from: texts below a header. No column is without a name, and every row has a cell for each.
struct DataTable {
  std::vector<std::string> columns;
  std::vector<TableRow> rows;
  // A program's list, such as a feed: its first row is the newest or the best, whichever that is by now.
  bool by_place = false;
};

// A mark for each row, by which a title finds its own again when others have been put in, taken out or sorted. Rows that
// say the same share one, and have another when one of them is corrected: that one has not moved to where the others are.
// None for a table that goes by place.
std::vector<std::string> mark_rows(const DataTable& table);

// Collects the rows of a source as its reader finds them: the first that is not blank becomes the header. Keeps no
// more than a table may have, however large the source says it is.
class TableRows {
 public:
  static constexpr size_t max_rows = 5000;
  static constexpr size_t max_columns = 1001;
  static constexpr size_t max_text = 32 << 20;

  void add(TableRow row);
  // Then nothing more is kept, and finish fails.
  bool is_too_large() const { return text_ > max_text; }
  Result<DataTable> finish() &&;

 private:
  std::vector<TableRow> rows_;
  size_t width_ = 0, text_ = 0;
};

Error source_too_large();

// Rows made of fields with names (the records of a JSON document, the items of a feed): a column for each new name.
class NamedRows {
 public:
  static constexpr size_t max_columns = 200;

  void begin_row();
  // The cell of that name in the present row, and whether this row had none before. Null beyond the last column.
  std::string* cell(std::string_view name, bool& is_new);
  Result<DataTable> finish() &&;

 private:
  std::map<std::string, size_t, std::less<>> columns_;
  std::vector<std::string> names_;
  std::vector<TableRow> rows_;
  std::vector<bool> filled_;  // of the present row
};

}  // namespace zuno
