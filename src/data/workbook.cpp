/*
 * Turns one sheet of a workbook archive into a table of cells already formatted as text. The
 * workbook member gives the sheet names and the date system, and its relations say which member
 * holds each sheet. The shared strings and the styles are loaded before the sheet, because cells
 * refer to both by index and SheetReader resolves them while it streams the rows. Strings or
 * styles that are missing leave their cells empty or plainly formatted, while a missing workbook
 * member or a broken place in the rows that are read fails the whole call.
 */
#include "data/workbook.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <map>

#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/xml.h"
#include "data/cell_format.h"
#include "model/atomic_file.h"
#include "platform/archive.h"

namespace zuno {

namespace {

// A small file can unpack to gigabytes.
constexpr size_t max_member_size = 64 << 20;
// Reading ends once this many rows are counted, and rows without cells count too, so a damaged
// place further down goes unnoticed.
constexpr size_t last_row = 5002;
using Piece = XmlReader::Piece;

Error unreadable() {
  return Error(tr("Cannot read the Excel file (is it a valid .xlsx?)", "Không đọc được tệp Excel (có đúng là .xlsx không?)"));
}

// A member's text; none when it is missing, damaged, too large or no text.
std::optional<std::string> member_text(Archive& archive, std::string_view name) {
  const auto member = archive.find(name);
  if (!member) return std::nullopt;
  auto bytes = archive.read(*member, max_member_size);
  if (!bytes || !*bytes || !is_valid_utf8(**bytes)) return std::nullopt;
  return std::move(**bytes);
}

// The programs that write workbooks choose the prefixes; only the local names are the same.
const std::string* attribute(const XmlReader& xml, std::string_view name) {
  for (const XmlAttribute& each : xml.attributes()) {
    if (each.local_name() == name) return &each.value;
  }
  return nullptr;
}

// `missing` stands both for an absent attribute and for one that is no number. The limit is the
// largest Number, so the cast cannot change the value.
template <class Number>
Number number_attribute(const XmlReader& xml, std::string_view name, Number missing) {
  const std::string* text = attribute(xml, name);
  return text ? static_cast<Number>(read_unsigned(*text, std::numeric_limits<Number>::max()).value_or(missing)) : missing;
}

// Calls `start` at every tag that opens; what follows a broken place is not read.
template <class Start>
void for_each_tag(std::string_view document, Start start) {
  XmlReader xml(document);
  for (auto piece = xml.next(); piece && *piece != Piece::Finished; piece = xml.next()) {
    if (*piece == Piece::Start || *piece == Piece::Empty) start(xml, *piece);
  }
}

// Characters that XML cannot hold are stored as _x000D_ and the like.
std::string without_escapes(std::string_view text) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    const std::string_view rest = text.substr(i);
    uint32_t code = 0;
    // An escape is exactly seven characters: "_x", four hex digits and "_". The length is tested
    // before rest[6] is read, and from_chars must stop right behind the fourth digit, so "_x00G1_"
    // stays as it is. Codes from 0x80 up stay as well.
    if (!rest.starts_with("_x") || rest.size() < 7 || rest[6] != '_' ||
        std::from_chars(rest.data() + 2, rest.data() + 6, code, 16).ptr != rest.data() + 6 || code >= 0x80) {
      out += text[i];
      continue;
    }
    // Six here and one by the loop pass over the whole escape.
    i += 6;
    if (code == '\r') {
      // A return becomes a line break unless one follows anyway: "a_x000D_" and a line break give
      // a single break, not two.
      if (!text.substr(i + 1).starts_with('\n')) out += '\n';
    } else {
      out += static_cast<char>(code);
    }
  }
  return out;
}

// Reads the text of a shared or an inline string, whose tag has just been opened: all its runs, but not the readings
// that stand beside Japanese names.
Result<std::string> read_string(XmlReader& xml) {
  std::string text;
  int depth = 1, reading = 0;
  bool in_text = false;
  // The caller's tag counts as the first level, so the loop ends right behind its closing tag and
  // the caller goes on from there.
  while (depth > 0) {
    const Piece piece = TRY(xml.next());
    if (piece == Piece::Start) {
      ++depth;
      // Once inside rPh, deeper tags raise the count and closing tags lower it, so it is back at 0
      // exactly when rPh itself closes.
      if (reading || xml.name() == "rPh") ++reading;
      in_text = !reading && xml.name() == "t";
    } else if (piece == Piece::End) {
      --depth;
      if (reading) --reading;
      in_text = false;
    } else if (piece == Piece::Finished) {
      break;
    } else if (in_text && piece != Piece::Empty) {
      text += xml.text();
    }
  }
  // Decoded after joining, so a return at the end of one run and a line break at the start of the
  // next still make one break.
  return without_escapes(text);
}

// One long text with the ends of its strings: a small file can hold millions.
class SharedStrings {
 public:
  explicit SharedStrings(std::string_view document) {
    XmlReader xml(document);
    for (auto piece = xml.next(); piece && *piece != Piece::Finished; piece = xml.next()) {
      if (xml.name() != "si" || (*piece != Piece::Start && *piece != Piece::Empty)) continue;
      if (*piece == Piece::Start) {
        auto text = read_string(xml);
        // A broken place keeps the strings before it; at() gives empty text for the later indexes.
        if (!text) return;
        all_ += *text;
      }
      // An empty si is recorded too, or all later indexes would be off by one. 32 bits are enough,
      // since a member is at most 64 MiB.
      ends_.push_back(static_cast<uint32_t>(all_.size()));
    }
  }
  // The strings "ab", "" and "c" are held as "abc" with the ends 2, 2, 3: index 1 starts at 2 and
  // has no length, index 2 is "c".
  std::string at(size_t index) const {
    if (index >= ends_.size()) return "";
    const size_t start = index ? ends_[index - 1] : 0;
    return all_.substr(start, ends_[index] - start);
  }

 private:
  std::string all_;
  std::vector<uint32_t> ends_;
};

// The position in the result is the number that a cell gives in its "s" attribute, so each xf of
// cellXfs adds one entry, also when it names no format. The xf tags of cellStyleXfs are left out
// because they would shift the positions. A numFmt counts for the xf tags that come after it.
std::vector<CellFormat> read_styles(std::string_view document) {
  std::map<uint32_t, CellFormat> own;
  std::vector<CellFormat> styles;
  for_each_tag(document, [&](const XmlReader& xml, Piece) {
    if (xml.name() == "numFmt") {
      if (const std::string* code = attribute(xml, "formatCode")) {
        own.insert_or_assign(number_attribute<uint32_t>(xml, "numFmtId", 0), cell_format_of_code(*code));
      }
    } else if (xml.name() == "xf" && std::ranges::any_of(xml.open(), [](std::string_view tag) { return tag.ends_with("cellXfs"); })) {
      const uint32_t id = number_attribute<uint32_t>(xml, "numFmtId", 0);
      // A number with a built-in meaning keeps it, even when the workbook defines a format under
      // that number.
      styles.push_back(own.contains(id) && !is_builtin_cell_format(id) ? own[id] : builtin_cell_format(id));
    }
  });
  return styles;
}

struct Sheet {
  std::string name, member;
};

struct Contents {
  std::vector<Sheet> sheets;
  bool from_1904 = false;
};

// Joins two lists: relations map an id to a member, and the workbook's sheets name such an id. The
// order of the sheets is that of the workbook, which makes the first one the default.
Contents read_contents(std::string_view workbook, std::string_view relations) {
  std::map<std::string, std::string> members;
  for_each_tag(relations, [&members](const XmlReader& xml, Piece) {
    const std::string* id = attribute(xml, "Id");
    const std::string* target = attribute(xml, "Target");
    if (xml.name() != "Relationship" || !id || !target) return;
    const std::string* type = attribute(xml, "Type");
    if (type && type->ends_with("/chartsheet")) return;  // a chart that fills its sheet has no cells
    // Targets come as "/xl/worksheets/sheet1.xml" or as "worksheets/sheet1.xml"; both end up as
    // "xl/worksheets/sheet1.xml". The min keeps substr within range for a target that is empty or
    // all slashes.
    const std::string_view path = std::string_view(*target).substr(std::min(target->find_first_not_of('/'), target->size()));
    members.try_emplace(*id, path.starts_with("xl/") ? std::string(path) : fmt::format("xl/{}", path));
  });
  Contents contents;
  for_each_tag(workbook, [&](const XmlReader& xml, Piece) {
    if (xml.name() == "workbookPr") {
      const std::string* system = attribute(xml, "date1904");
      contents.from_1904 = system && (*system == "1" || *system == "true");
    }
    const std::string* name = attribute(xml, "name");
    const std::string* id = attribute(xml, "id");
    if (xml.name() != "sheet" || !name || !id) return;
    // A sheet whose id leads to no member, such as a chart sheet, is dropped, so it is neither the
    // default nor named in the error of choose_sheet.
    if (auto member = members.find(*id); member != members.end()) contents.sheets.push_back({*name, member->second});
  });
  return contents;
}

// An empty name matches the first sheet. Otherwise case is ignored for ASCII letters, and the
// error lists the names there are.
Result<Sheet> choose_sheet(const std::vector<Sheet>& sheets, std::string_view wanted) {
  const auto found = std::ranges::find_if(sheets, [wanted](const Sheet& sheet) {
    return wanted.empty() || lower_ascii(sheet.name) == lower_ascii(wanted);
  });
  if (found != sheets.end()) return *found;
  std::string names;
  for (const Sheet& sheet : sheets) names += (names.empty() ? "" : ", ") + sheet.name;
  return fail(trf("Sheet \"{}\" not found (sheets: {})", "Không có trang tính \"{}\" (các trang: {})", wanted, names));
}

// "AB12" is the 28th column; beyond the last one that is read, the number only has to be large.
size_t column_of(std::string_view reference) {
  size_t column = 0;
  for (char c : reference) {
    // Clearing this bit makes small letters capital and moves digits below 'A', where the loop
    // stops. For "AB12" the number goes from 1 to 1 * 26 + 2 = 28, returned as 27 because columns
    // count from 0.
    const char letter = static_cast<char>(c & ~0x20);
    if (letter < 'A' || letter > 'Z' || column > TableRows::max_columns) break;
    column = column * 26 + static_cast<size_t>(letter - 'A' + 1);
  }
  return column ? column - 1 : 0;
}

// Used for one sheet: read() gives its table away. The strings and styles are held by reference
// and must outlive it.
class SheetReader {
 public:
  SheetReader(const SharedStrings& strings, const std::vector<CellFormat>& styles, bool from_1904)
      : strings_(strings), styles_(styles), from_1904_(from_1904) {}

  // Of a very large sheet only the beginning is given, which must hold all rows that a table can have.
  Result<DataTable> read(std::string_view document, bool is_whole) && {
    XmlReader xml(document);
    size_t rows = 0;
    while (rows < last_row && !table_.is_too_large()) {
      const auto piece = xml.next();
      // Unlike in for_each_tag, a broken place is an error here, so that the operator does not get
      // half a table without knowing.
      if (!piece) return std::unexpected(unreadable());
      if (*piece == Piece::Finished) break;
      if (xml.name() == "row" && *piece == Piece::Start) {
        if (auto row = read_row(xml)) table_.add(std::move(*row));
        else return std::unexpected(unreadable());
        ++rows;
      } else if (xml.name() == "row" && *piece == Piece::Empty) {
        ++rows;
      }
    }
    // A beginning that runs out before the row limit would lack rows, so it is refused.
    if (rows < last_row && !is_whole && !table_.is_too_large()) return std::unexpected(unreadable());
    return std::move(table_).finish();
  }

 private:
  Result<TableRow> read_row(XmlReader& xml) {
    TableRow row;
    text_ = 0;
    for (;;) {
      // read() passes over the remaining cells of such a row, since it reacts to row tags alone.
      if (text_ > TableRows::max_text) return row;  // a thousand cells can share one long text
      const Piece piece = TRY(xml.next());
      if (piece == Piece::Finished || (piece == Piece::End && xml.name() == "row")) return row;
      if (piece == Piece::Start && xml.name() == "c") TRY(read_cell(xml, row));
      // Cells that don't name their column count on; the empty ones, too.
      if (piece == Piece::Empty && xml.name() == "c" && !attribute(xml, "r") && row.size() < TableRows::max_columns) {
        row.emplace_back();
      }
    }
  }

  Result<> read_cell(XmlReader& xml, TableRow& row) {
    const std::string* reference = attribute(xml, "r");
    // With a reference the cell goes to its own column and a gap before it is filled with empty
    // cells; without one it goes behind the last cell.
    const size_t column = reference ? column_of(*reference) : row.size();
    const std::string* type = attribute(xml, "t");
    // Copied, because the attributes may be gone after the next piece.
    const std::string kind = type ? *type : "";
    const size_t style = number_attribute<size_t>(xml, "s", styles_.size());
    std::string value, text;
    // Set directly inside v, so the text of a formula beside it stays out of the value.
    bool in_value = false;
    for (;;) {
      const Piece piece = TRY(xml.next());
      if (piece == Piece::Finished || (piece == Piece::End && xml.name() == "c")) break;
      if (piece == Piece::Start && xml.name() == "is") text = TRY(read_string(xml));
      else if (piece == Piece::Start) in_value = xml.name() == "v";
      else if (piece == Piece::End) in_value = false;
      else if (in_value && piece != Piece::Empty) value += xml.text();
    }
    // Tested after the cell has been read to its end, so the next cell is found where it should
    // be.
    if (column >= TableRows::max_columns) return {};
    if (kind != "inlineStr") text = shown(kind, value, style);
    if (row.size() <= column) row.resize(column + 1);
    // A second cell for the same column replaces the first, whose length is taken off. The
    // difference may wrap around, but the sum comes out right.
    text_ += text.size() - row[column].size();
    row[column] = std::move(text);
    return {};
  }

  // Gives the text for a cell's kind. A shared string with an unusable index is empty, and a style
  // out of range means the plain CellFormat; numbers and dates take the last line.
  std::string shown(std::string_view kind, const std::string& value, size_t style) const {
    if (kind == "s") {
      const auto index = read_unsigned(value, SIZE_MAX);
      return index ? strings_.at(*index) : "";
    }
    if (kind == "b") return trimmed(value) == "1" ? "TRUE" : "FALSE";
    if (kind == "str" || kind == "e") return without_escapes(value);
    return format_cell(value, style < styles_.size() ? styles_[style] : CellFormat{}, from_1904_);
  }

  const SharedStrings& strings_;
  const std::vector<CellFormat>& styles_;
  const bool from_1904_;
  TableRows table_;
  size_t text_ = 0;  // of the present row
};

}  // namespace

Result<DataTable> read_xlsx_table(const std::string& path, std::string_view sheet) {
  TRY(read_file(path, 0));  // why it can't be opened
  auto archive = open_archive(path);
  if (!archive) return std::unexpected(unreadable());
  const auto workbook = member_text(*archive, "xl/workbook.xml");
  if (!workbook) return std::unexpected(unreadable());
  // Without relations no sheet has a member, so choose_sheet reports the sheet as not found.
  const Contents contents = read_contents(*workbook, member_text(*archive, "xl/_rels/workbook.xml.rels").value_or(""));
  const Sheet chosen = TRY(choose_sheet(contents.sheets, sheet));
  const SharedStrings strings(member_text(*archive, "xl/sharedStrings.xml").value_or(""));
  const std::vector<CellFormat> styles = read_styles(member_text(*archive, "xl/styles.xml").value_or(""));
  const auto member = archive->find(chosen.member);
  auto rows = member ? archive->read_start(*member, max_member_size) : std::unexpected(unreadable());
  if (!rows) return std::unexpected(unreadable());
  // A sheet that fills the limit exactly is taken as cut off.
  return SheetReader(strings, styles, contents.from_1904).read(*rows, rows->size() < max_member_size);
}

}  // namespace zuno
