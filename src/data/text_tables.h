#pragma once

#include <string>
#include <string_view>

#include "data/table.h"

namespace zuno {

// Reads a text as a table: an XML document (a feed) when it begins with "<", JSON when with "[" or "{", else values
// separated by commas, semicolons or tabs.
Result<DataTable> parse_text_table(std::string_view text);

Result<DataTable> parse_csv_table(std::string_view text);
// The rows are the records of the largest array in the document, or the document itself.
Result<DataTable> parse_json_table(std::string_view text);
// The rows are the elements that repeat: the items of a feed, whatever else there is.
Result<DataTable> parse_feed_table(std::string_view text);

// Text in any of the encodings that spreadsheets and servers write: `charset`, where the server has named one, or what an
// XML document says of itself. An error for what is no text.
Result<std::string> decode_text_bytes(std::string_view bytes, std::string_view charset = {});

}  // namespace zuno
