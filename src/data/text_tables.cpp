/*
 * Brings bytes to UTF-8 text and hands text to the reader for its format. decode_text_bytes
 * settles the encoding and turns away what is no text; parse_text_table picks the feed, JSON or
 * CSV reader by the first character that isn't blank.
 */
#include "data/text_tables.h"

#include "base/charset.h"
#include "base/strings.h"
#include "base/text.h"

namespace zuno {

Result<DataTable> parse_text_table(std::string_view text) {
  std::string_view start = text;
  while (start.starts_with("\uFEFF")) start.remove_prefix(3);
  // The distance between the two starts is the number of leading blanks. The CSV reader below gets
  // the text with them, as a tab there can stand for an empty first cell.
  if (!is_blank(start)) start.remove_prefix(static_cast<size_t>(trimmed(start).data() - start.data()));
  if (start.starts_with('<')) return parse_feed_table(start);
  if (start.starts_with('[') || start.starts_with('{')) return parse_json_table(start);
  return parse_csv_table(text);
}

// "windows-1252" of <?xml version="1.0" encoding="windows-1252"?>.
static std::string_view charset_of_xml(std::string_view text) {
  if (!text.starts_with("<?xml")) return {};
  text = text.substr(0, text.find("?>"));
  const size_t name = text.find("encoding=");
  if (name == text.npos || name + 10 > text.size()) return {};
  text.remove_prefix(name + 9);
  // The text now begins with the opening quote. In "windows-1252" the closing one is at 13, which
  // leaves 12 characters from 1.
  return text.substr(1, text.find_first_of("'\"", 1) - 1);
}

static std::string decode(std::string_view bytes, std::string_view charset) {
  if (bytes.starts_with("\xEF\xBB\xBF")) return std::string(bytes.substr(3));
  if (bytes.starts_with("\xFF\xFE")) return utf8_from_utf16(bytes.substr(2), true);
  if (bytes.starts_with("\xFE\xFF")) return utf8_from_utf16(bytes.substr(2), false);
  const std::string western = "windows-1252";  // what spreadsheets write, often under the name of an older set
  // A byte order mark has gone before any name. The server's word comes before the document's, and
  // a name that fails to convert gives way to the next; after both, valid UTF-8 is taken as it is.
  for (const std::string_view named : {charset, charset_of_xml(bytes)}) {
    const std::string name = lower_ascii(named);
    if (name.empty()) continue;
    if (auto text = utf8_from(name == "iso-8859-1" || name == "us-ascii" ? western : name, bytes)) return std::move(*text);
  }
  return is_valid_utf8(bytes) ? std::string(bytes) : utf8_from(western, bytes).value_or("");
}

Result<std::string> decode_text_bytes(std::string_view bytes, std::string_view charset) {
  std::string text = decode(bytes, charset);
  // Looked for after decoding, since plain letters in UTF-16 have zero bytes of their own.
  if (text.find('\0') == text.npos) return text;
  return fail(tr("This is not a text file - save the table as .xlsx or CSV",
                 "Đây không phải tệp văn bản - hãy lưu bảng thành .xlsx hoặc CSV"));
}

}  // namespace zuno
