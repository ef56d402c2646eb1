/*
 * Builds tables within fixed limits. TableRows takes rows by position and makes the first one that
 * isn't blank the header; NamedRows takes fields by name, gives each new name a column, and passes
 * its rows through TableRows at the end. Both are used up by finish. mark_rows then gives the rows
 * of a finished table marks that don't depend on their place.
 */
#include "data/table.h"

#include <algorithm>
#include <functional>

#include "base/strings.h"
#include "base/text.h"

namespace zuno {

Error source_too_large() { return Error(tr("The file is too large (over 8 MB)", "Tệp quá lớn (trên 8 MB)")); }

std::vector<std::string> mark_rows(const DataTable& table) {
  if (table.by_place) return {};
  std::vector<size_t> sums;
  std::map<size_t, size_t> alike;
  for (const TableRow& row : table.rows) {
    std::string text;
    // The line break keeps "ab", "c" apart from "a", "bc".
    for (const std::string& cell : row) text += cell + '\n';
    ++alike[sums.emplace_back(std::hash<std::string>()(text))];
  }
  std::vector<std::string> marks;
  // The counts are complete only after the first loop. Two equal rows both get "<hash> 2"; once
  // one is corrected, the other has "<hash> 1".
  for (const size_t sum : sums) marks.push_back(fmt::format("{:x} {}", sum, alike[sum]));
  return marks;
}

void TableRows::add(TableRow row) {
  if (std::ranges::all_of(row, is_blank)) return;
  if (row.size() > max_columns) row.resize(max_columns);
  width_ = std::max(width_, row.size());
  // The header is among rows_, so this lets in 5000 rows below it.
  if (rows_.size() > max_rows || is_too_large()) return;
  for (const std::string& cell : row) text_ += cell.size();
  rows_.push_back(std::move(row));
}

Result<DataTable> TableRows::finish() && {
  if (is_too_large()) return std::unexpected(source_too_large());
  if (rows_.empty()) return DataTable{};
  // Rows come in with different lengths; readers of a table index cells by column without a check.
  for (TableRow& row : rows_) row.resize(width_);
  DataTable table{std::move(rows_.front()), {}};
  for (size_t i = 0; i < width_; ++i) {
    std::string& name = table.columns[i];
    name = trimmed(name);
    if (name.empty()) name = fmt::format("Column {}", i + 1);
  }
  rows_.erase(rows_.begin());
  table.rows = std::move(rows_);
  return table;
}

void NamedRows::begin_row() {
  rows_.emplace_back();
  filled_.assign(names_.size(), false);
}

std::string* NamedRows::cell(std::string_view name, bool& is_new) {
  auto column = columns_.find(name);
  if (column == columns_.end()) {
    if (names_.size() >= max_columns) return nullptr;
    column = columns_.emplace(name, names_.size()).first;
    names_.emplace_back(name);
    filled_.push_back(false);
  }
  const size_t at = column->second;
  // Kept apart from the cell's text, so that a field which was given as empty still counts as
  // filled.
  is_new = !filled_[at];
  filled_[at] = true;
  TableRow& row = rows_.back();
  // Rows grow as far as they need, and finish pads the earlier ones. Growing may move the cells,
  // so a pointer from a former call for this row no longer holds.
  if (row.size() <= at) row.resize(at + 1);
  return &row[at];
}

Result<DataTable> NamedRows::finish() && {
  TableRows table;
  // The names go first, to become the header.
  table.add(std::move(names_));
  for (TableRow& row : rows_) table.add(std::move(row));
  DataTable finished = TRY(std::move(table).finish());
  finished.by_place = true;
  return finished;
}

}  // namespace zuno
