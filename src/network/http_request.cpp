/*
 * Reads HTTP requests from a connection and takes their queries apart. HttpReader::next draws the
 * request line, the headers and then a body of the announced length from one LineReader, which
 * keeps surplus bytes for the next call. A single deadline covers all these reads. No result means
 * that the request is unusable, while one with whole unset ran out of time or broke off on the
 * way.
 */
#include "network/http_request.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"

namespace zuno {

QueryPairs parse_query(std::string_view text) {
  QueryPairs pairs;
  while (!text.empty()) {
    const std::string_view piece = text.substr(0, text.find('&'));
    text.remove_prefix(std::min(text.size(), piece.size() + 1));
    if (piece.empty()) continue;
    const size_t sign = std::min(piece.find('='), piece.size());
    const std::string_view value = sign < piece.size() ? piece.substr(sign + 1) : "";
    // Decoded only after the cuts, so that an encoded "&" or "=" stays part of its key or value.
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
  // Done at the end, since one character may be spread over several escapes, such as %C3%A9.
  return valid_utf8(bytes);
}

// The name must be given in small letters, as next() stores them. The first of several wins.
std::string HttpRequest::header(std::string_view name) const {
  const auto found = std::ranges::find(headers, name, &std::pair<std::string, std::string>::first);
  return found == headers.end() ? "" : found->second;
}

std::optional<HttpRequest> HttpReader::next(const RequestLimits& limits) {
  using State = LineReader::State;
  using Clock = std::chrono::steady_clock;
  constexpr size_t most_headers = 100, longest_head = 128 << 10;
  const auto deadline = Clock::now() + limits.time;
  const auto left = [&] {
    // Rounded up, so that a rest of less than a millisecond does not become 0, and held at 0 once
    // the deadline has passed.
    return std::chrono::ceil<std::chrono::milliseconds>(std::max(deadline - Clock::now(), Clock::duration()));
  };
  std::string line;
  const State first = lines_.next(line, left());
  if (first == State::TimedOut || first == State::Failed || is_blank(line) || !is_valid_utf8(line)) return {};

  HttpRequest request;
  std::string_view target = trimmed(line);
  const size_t method = std::min(target.find_first_of(" \t"), target.size());
  request.method = target.substr(0, method);
  target = method == target.size() ? "/" : trimmed(target.substr(method));
  // Of "GET /a?b=1 HTTP/1.1" this leaves "/a?b=1".
  target = target.substr(0, target.find_first_of(" \t"));
  const size_t question = std::min(target.find('?'), target.size());
  request.path = target.substr(0, question);
  if (question < target.size()) request.query = target.substr(question + 1);

  size_t length = line.size();
  for (State state = first; state == State::Line;) {
    state = lines_.next(line, left());
    if (state == State::TimedOut || state == State::Failed) return request;
    // Only a blank line completes the head. If the connection ends first, its last piece is still
    // kept as a header, but whole stays false.
    request.whole = state == State::Line && is_blank(line);
    if (request.whole) break;
    if (request.headers.size() == most_headers || (length += line.size()) > longest_head) return {};
    const size_t colon = std::min(line.find(':'), line.size());
    const std::string_view value = colon < line.size() ? std::string_view(line).substr(colon + 1) : "";
    request.headers.emplace_back(lower_ascii(trimmed(std::string_view(line).substr(0, colon))), trimmed(value));
  }
  const std::string announced = request.header("content-length");
  if (!request.whole || announced.empty() || limits.body == 0) return request;
  const auto body = read_unsigned(announced, limits.body);
  if (!body) return {};
  // take fills the body only when all of it has come, so one that is cut short stays empty.
  request.whole = lines_.take(request.body, *body, left()) == State::Line;
  return request;
}

}  // namespace zuno
