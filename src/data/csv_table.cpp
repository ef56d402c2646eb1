/*
 * Reads separated text into a table in one pass over its characters, after guessing the separator
 * from the first line. Characters gather in a field, fields in a row, and finished rows go to
 * TableRows, which makes the table.
 */
#include <algorithm>

#include "base/strings.h"
#include "data/text_tables.h"

namespace zuno {

namespace {

// The one that divides the first line; marks inside quotes don't count.
char find_separator(std::string_view text) {
  const std::string_view line = text.substr(0, text.find('\n'));
  size_t commas = 0, semicolons = 0, tabs = 0;
  bool quoted = false;
  for (char c : line) {
    if (c == '"') quoted = !quoted;
    if (quoted) continue;
    commas += c == ',';
    semicolons += c == ';';
    tabs += c == '\t';
  }
  // Without this, a line with no marks would count as tabs, since 0 >= 0.
  if (!commas && !semicolons && !tabs) return ',';
  if (tabs >= std::max(commas, semicolons)) return '\t';
  // A tie goes to the semicolon: a;b,c is split into a and b,c.
  return commas > semicolons ? ',' : ';';
}

}  // namespace

Result<DataTable> parse_csv_table(std::string_view text) {
  const char separator = find_separator(text);
  TableRows table;
  TableRow row;
  std::string field;
  bool in_quotes = false, was_quoted = false;
  const auto end_field = [&] {
    // Cells beyond the last column would only cost memory.
    if (row.size() < TableRows::max_columns) row.push_back(std::move(field));
    field.clear();
    was_quoted = false;
  };
  const auto end_row = [&] {
    end_field();
    table.add(std::move(row));
    row.clear();
  };
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    const char next = i + 1 < text.size() ? text[i + 1] : '\0';
    if (in_quotes) {
      if (c != '"') {
        field += c;
      } else if (next == '"') {
        field += c;
        ++i;
      } else {
        in_quotes = false;
      }
    } else if (c == '"' && !was_quoted && is_blank(field)) {
      // Blanks before an opening quote are dropped. A quote after other text is an ordinary
      // character, as in 5" pipe.
      field.clear();
      in_quotes = was_quoted = true;
    } else if (c == separator) {
      end_field();
    } else if (c == '\n' || c == '\r') {
      if (c == '\r' && next == '\n') ++i;
      end_row();
    } else {
      field += c;
    }
  }
  // The last row may lack a line break; a text that ends with one gets no extra empty row.
  if (!field.empty() || !row.empty()) end_row();
  return std::move(table).finish();
}

}  // namespace zuno
