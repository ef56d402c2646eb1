#include "data/text_tables.h"

#include "base/strings.h"

namespace zuno {

Result<DataTable> parse_text_table(std::string_view text) {
  std::string_view start = text;
  while (start.starts_with("\uFEFF")) start.remove_prefix(3);
  if (!is_blank(start)) start.remove_prefix(static_cast<size_t>(trimmed(start).data() - start.data()));
  if (start.starts_with('<')) return parse_feed_table(start);
  if (start.starts_with('[') || start.starts_with('{')) return parse_json_table(start);
  return parse_csv_table(text);
}

std::string decode_text_bytes(std::string bytes) {
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.erase(0, 3);
  else if (bytes.starts_with("\xFF\xFE")) return utf8_from_utf16(std::string_view(bytes).substr(2), true);
  else if (bytes.starts_with("\xFE\xFF")) return utf8_from_utf16(std::string_view(bytes).substr(2), false);
  return is_valid_utf8(bytes) ? std::move(bytes) : valid_utf8(bytes);
}

}  // namespace zuno
