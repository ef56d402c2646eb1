#include <fmt/format.h>

#include <fstream>
#include <mutex>

#include "base/base64.h"
#include "base/strings.h"
#include "media/media_cache.h"
#include "media/thumbnails.h"
#include "platform/picture_files.h"
#include "platform/web_window.h"
#include "remote/http_text.h"
#include "remote/line_reader.h"
#include "remote/remote_servers.h"
#include "remote/state_documents.h"

// One request of a phone, a browser or a control program. The body is never read, the method doesn't matter.

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto write_limit = 5s;  // without progress

struct Request {
  std::string path;
  QueryPairs query;
  std::optional<std::string> credentials;
};

// None when nothing can be made of it: then it gets no answer. Reading ends after 10 s, with what has come until then.
std::optional<Request> read_request(const ConnectionPtr& connection) {
  using State = LineReader::State;
  constexpr int most_headers = 100;
  LineReader lines(connection);
  const auto deadline = Clock::now() + 10s;
  auto next = [&](std::string& line) {
    return lines.next(
        line, std::chrono::ceil<std::chrono::milliseconds>(std::max(deadline - Clock::now(), Clock::duration())));
  };
  std::string line;
  const State first = next(line);
  if (first == State::TimedOut || first == State::Failed || !is_valid_utf8(line)) return {};

  Request request;
  std::string_view target = trimmed(line);
  const size_t method = target.find_first_of(" \t");
  target = method == target.npos ? "/" : trimmed(target.substr(method));
  target = target.substr(0, target.find_first_of(" \t"));
  const size_t question = std::min(target.find('?'), target.size());
  if (question < target.size()) request.query = parse_query(target.substr(question + 1));
  std::string_view path = target.substr(0, question);
  while (path.ends_with('/')) path.remove_suffix(1);
  request.path = lower_ascii(path);

  for (int headers = 0; first == State::Line; ++headers) {
    if (headers > most_headers) return {};
    const State state = next(line);
    if (state == State::TimedOut || state == State::Failed || line.empty() || line == "\n" || line == "\r\n") break;
    if (const size_t colon = line.find(':'); colon != line.npos) {
      const std::string_view header = line;
      if (lower_ascii(trimmed(header.substr(0, colon))) == "authorization")
        request.credentials = trimmed(header.substr(colon + 1));
    }
    if (state == State::Ended) break;
  }
  return request;
}

bool may_pass(App& app, const Request& request) {
  constexpr std::string_view kind = "Basic ";
  std::optional<std::string> password;
  if (request.credentials && request.credentials->starts_with(kind)) {
    const std::string both = valid_utf8(decode_base64(std::string_view(*request.credentials).substr(kind.size())));
    if (const size_t colon = both.find(':'); colon != both.npos) password = both.substr(colon + 1);
  }
  return check_remote_password(app, password) != PasswordAnswer::Wrong;
}

struct Answer {
  std::string_view status = "200 OK", type = "text/plain";
  std::string body = {};
  std::string_view more_headers = {};
};

std::string head_of(const Answer& answer, uint64_t length) {
  return fmt::format(
      "HTTP/1.1 {}\r\nContent-Type: {}\r\nContent-Length: {}\r\nCache-Control: no-store\r\n"
      "Access-Control-Allow-Origin: *\r\nConnection: close\r\n{}\r\n",
      answer.status, answer.type, length, answer.more_headers);
}

void send(Connection& connection, const Answer& answer) {
  if (connection.write_all(head_of(answer, answer.body.size()), write_limit))
    connection.write_all(answer.body, write_limit);
}

Answer run_function(App& app, const std::string& function, const QueryPairs& query) {
  const std::string value =
      compose_function_value(function, query_value(query, "selectedname"), query_value(query, "value"));
  const auto done = app.functions.run(function, query_value(query, "input"), value);
  if (!done) return {"500 Internal Server Error", "text/plain", done.error().full()};
  return {.body = "Function completed successfully."};
}

// A phone that shows fifty photos would load and unpack fifty originals: of a large one it gets a small copy.
std::filesystem::path picture_for_phones(const std::filesystem::path& picture) {
  constexpr uint64_t largest_file = 256 << 10;
  constexpr double pixels = 480 * 270;
  std::error_code error;
  if (std::filesystem::file_size(picture, error) <= largest_file || error) return picture;
  const auto folder = get_media_cache_dir("img", picture);
  if (!folder) return picture;
  const std::filesystem::path copy = *folder / "phone.jpg";
  static std::mutex making;  // one at a time: unpacking several large pictures would fill the memory
  std::lock_guard held(making);
  if (std::filesystem::exists(copy, error)) return copy;
  const std::filesystem::path temporary = temporary_name(copy);
  if (write_smaller_copy(picture, temporary, "jpg", pixels) && put_in_place(temporary, copy)) return copy;
  std::filesystem::remove(temporary, error);
  return picture;
}

std::string_view mime_of(const std::filesystem::path& picture) {
  const std::string extension = lower_ascii(picture.extension().string());
  if (extension == ".png") return "image/png";
  if (extension == ".gif") return "image/gif";
  if (extension == ".bmp") return "image/bmp";
  if (extension == ".webp") return "image/webp";
  return "image/jpeg";
}

void send_thumbnail(App& app, Connection& connection, const QueryPairs& query) {
  const auto id = parse_uuid(query_value(query, "id"));
  const CuePtr cue = id ? app.shared->find_cue(*id) : nullptr;
  const auto thumbnail = cue ? list_cue_thumbnails(*cue) : std::nullopt;
  const std::filesystem::path path = thumbnail ? picture_for_phones(*thumbnail) : std::filesystem::path();
  std::error_code error;
  const uint64_t size = path.empty() ? 0 : std::filesystem::file_size(path, error);
  std::ifstream file(path, std::ios::binary);
  if (size == 0 || error || !file) return send(connection, {"404 Not Found"});

  const Answer answer{.type = mime_of(path), .more_headers = "Cache-Control: max-age=5\r\n"};
  if (!connection.write_all(head_of(answer, size), write_limit)) return;
  std::vector<char> piece(64 << 10);
  for (uint64_t left = size; left > 0;) {
    file.read(piece.data(), static_cast<std::streamsize>(std::min<uint64_t>(left, piece.size())));
    const auto count = static_cast<size_t>(file.gcount());
    if (count == 0 || !connection.write_all(std::string_view(piece.data(), count), write_limit)) return;
    left -= count;
  }
}

void answer_request(App& app, Connection& connection, const Request& request) {
  const std::string& path = request.path;
  if (!may_pass(app, request)) {
    return send(connection, {"401 Unauthorized", "text/plain", "Password required",
                             "WWW-Authenticate: Basic realm=\"Zuno\"\r\n"});
  }
  if (path.empty() || path == "/index.html" || path == "/tally") {
    return send(connection, {.type = "text/html; charset=utf-8", .body = read_page_file("remote.html").value_or("")});
  }
  if (path == "/state.json") {
    const ShowState state = app.show_state(Freshness::Published);
    return send(connection, {.type = "application/json", .body = build_state_json(state, app).dump()});
  }
  if (path == "/api") {
    const std::string function = query_value(request.query, "function");
    if (!function.empty()) return send(connection, run_function(app, function, request.query));
    const ShowState state = app.show_state(Freshness::Answered);
    return send(connection, {.type = "text/xml; charset=utf-8", .body = build_state_xml(state)});
  }
  if (path == "/thumb") return send_thumbnail(app, connection, request.query);
  send(connection, {"404 Not Found", "text/plain", "Not found"});
}

}  // namespace

void serve_http_connection(App& app, const ConnectionPtr& connection) {
  const auto request = read_request(connection);
  if (!request) return;
  answer_request(app, *connection, *request);
  connection->finish();
}

}  // namespace zuno
