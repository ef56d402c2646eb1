#include "remote/http_text.h"

#include <algorithm>

#include "base/strings.h"
#include "model/title_field.h"

namespace zuno {

QueryPairs parse_query(std::string_view text) {
  QueryPairs pairs;
  while (!text.empty()) {
    const std::string_view piece = text.substr(0, text.find('&'));
    text.remove_prefix(std::min(text.size(), piece.size() + 1));
    if (piece.empty()) continue;
    const size_t sign = std::min(piece.find('='), piece.size());
    const std::string_view value = sign < piece.size() ? piece.substr(sign + 1) : "";
    pairs.emplace_back(lower_ascii(percent_decode(piece.substr(0, sign))), percent_decode(value));
  }
  return pairs;
}

std::string query_value(const QueryPairs& pairs, std::string_view key) {
  auto found = std::ranges::find(pairs, key, &QueryPairs::value_type::first);
  return found == pairs.end() ? "" : found->second;
}

std::string percent_decode(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i < text.size(); ++i) {
    const int high = text[i] == '%' && i + 2 < text.size() ? hex_value(text[i + 1]) : -1;
    const int low = high >= 0 ? hex_value(text[i + 2]) : -1;
    if (low >= 0) {
      bytes += static_cast<char>(high << 4 | low);
      i += 2;
    } else {
      bytes += text[i] == '+' ? ' ' : text[i];
    }
  }
  return valid_utf8(bytes);
}

std::string compose_function_value(std::string_view function, std::string_view selected_name,
                                   const std::string& value) {
  const std::string name = lower_ascii(function);
  const bool titled = name == "settext" || name == "setimage" || name == "setcolor";
  return titled && !is_blank(selected_name) ? split_title_field(selected_name) + "=" + value : value;
}

}  // namespace zuno
