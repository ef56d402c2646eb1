#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "network/line_reader.h"

namespace zuno {

// Keys in small letters, both decoded, in the order of the address.
using QueryPairs = std::vector<std::pair<std::string, std::string>>;
QueryPairs parse_query(std::string_view text);
// Of the first pair with that key; empty when there is none.
std::string query_value(const QueryPairs& pairs, std::string_view key);
// "+" is a blank; a "%" without two hexadecimal digits stays.
std::string percent_decode(std::string_view text);

struct HttpRequest {
  std::string method;
  std::string path, query;  // as they came
  std::vector<std::pair<std::string, std::string>> headers;  // names in small letters
  std::string body;
  bool whole = false;  // else the other side has stopped in the middle of it

  std::string header(std::string_view name) const;  // empty when there is none
};

// What a request may take, of time and of room.
struct RequestLimits {
  std::chrono::milliseconds time = std::chrono::seconds(10);
  size_t body = 0;  // a longer one is not read
};

// Reads the requests of one connection, one after the other, for all servers of this program.
class HttpReader {
 public:
  explicit HttpReader(ConnectionPtr connection) : lines_(std::move(connection)) {}
  // None when nothing can be made of it, or nothing comes: then it gets no answer.
  std::optional<HttpRequest> next(const RequestLimits& limits = {});

 private:
  LineReader lines_;
};

}  // namespace zuno
