#include <fmt/format.h>

#include <memory>
#include <mutex>

#include "base/base64.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "media/image_file.h"
#include "media/media_cache.h"
#include "media/thumbnails.h"
#include "model/atomic_file.h"
#include "network/http_request.h"
#include "platform/own_browser.h"
#include "platform/picture_files.h"
#include "platform/web_window.h"
#include "remote/http_callers.h"
#include "remote/http_text.h"
#include "remote/remote_servers.h"
#include "remote/state_documents.h"

// One request of a phone, a browser or a control program. The body is never read.

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto write_limit = 5s;  // without progress

struct Request {
  std::string method, path;
  QueryPairs query;
  std::string host, program;  // what the caller calls us, and himself
  std::string page_mark;
  std::optional<std::string> credentials;
};

// None when nothing can be made of it: then it gets no answer. Reading ends after 10 s, with what has come until then.
std::optional<Request> read_request(const ConnectionPtr& connection) {
  const auto read = HttpReader(connection).next();
  if (!read) return {};
  std::string_view path = read->path;
  while (path.ends_with('/')) path.remove_suffix(1);
  Request request{read->method, lower_ascii(path), parse_query(read->query), read->header("host"),
                  read->header("user-agent"), read->header(page_mark_header), {}};
  if (std::string credentials = read->header("authorization"); !credentials.empty()) request.credentials = credentials;
  return request;
}

bool may_pass(App& app, const Request& request, const std::string& caller) {
  constexpr std::string_view kind = "Basic ";
  std::optional<std::string> password;
  if (request.credentials && request.credentials->starts_with(kind)) {
    const std::string both = valid_utf8(decode_base64(std::string_view(*request.credentials).substr(kind.size())));
    if (const size_t colon = both.find(':'); colon != both.npos) password = both.substr(colon + 1);
  }
  if (!password) return check_remote_password(app, {}) == PasswordAnswer::NotNeeded;  // browsers try without at first
  const PasswordAnswer answer = check_remote_password(app, password);
  if (answer == PasswordAnswer::Wrong) wait_for_guesser(caller);
  if (answer != PasswordAnswer::NotNeeded) note_password(caller, answer == PasswordAnswer::Right);
  return answer != PasswordAnswer::Wrong;
}

// Why a request from this computer is not heard. A page whose own name was led here is one of ours to the browser, but
// says that name. On other devices our address may have any name.
std::optional<std::string> refusal(const Connection& connection, const Request& request) {
  if (!comes_from_this_computer(connection)) return {};
  if (is_refused_page(request.program, request.page_mark)) {
    return std::string(tr("Pages that Zuno shows do not control it", "Trang web mà Zuno đang chiếu không được điều khiển Zuno"));
  }
  if (is_name_of_this_computer(request.host)) return {};
  return trf("Zuno does not answer to the name {} on its own computer: use localhost or the address in digits",
             "Zuno không trả lời tên {} trên chính máy này: hãy dùng localhost hoặc địa chỉ IP", request.host);
}

struct Answer {
  std::string_view status = "200 OK", type = "text/plain";
  std::string body = {};
  std::string_view more_headers = {};
};

std::string head_of(const Answer& answer) {
  return fmt::format(
      "HTTP/1.1 {}\r\nContent-Type: {}\r\nContent-Length: {}\r\nCache-Control: no-store\r\n"
      "Access-Control-Allow-Origin: *\r\nConnection: close\r\n{}\r\n",
      answer.status, answer.type, answer.body.size(), answer.more_headers);
}

// What a browser asks before it sends a page's request to another site. Without the password among what is allowed: no
// page may try passwords.
constexpr std::string_view permission =
    "HTTP/1.1 204 No Content\r\nAccess-Control-Allow-Origin: *\r\nAccess-Control-Allow-Methods: GET, POST\r\n"
    "Access-Control-Allow-Headers: Content-Type\r\nConnection: close\r\n\r\n";

// The answer to one request. Who asks for its head alone gets no more.
class Reply {
 public:
  Reply(Connection& connection, const Request& request) : connection_(connection), whole_(request.method != "HEAD") {}

  void send(const Answer& answer) const {
    if (write(head_of(answer)) && whole_) write(answer.body);
  }
  bool write(std::string_view text) const { return connection_.write_all(text, write_limit).has_value(); }

 private:
  Connection& connection_;
  const bool whole_;
};

// A phone that shows fifty photos would load and unpack fifty originals: of a large one it gets a small copy. Empty when
// there is none.
std::filesystem::path picture_for_phones(const std::filesystem::path& picture) {
  constexpr uint64_t largest_file = 256 << 10, most_pixels = 1920 * 1080;
  constexpr double pixels = 480 * 270;
  std::error_code error;
  const auto size = read_image_size(picture);
  const bool light = size && uint64_t{size->width} * size->height <= most_pixels;
  if (light && std::filesystem::file_size(picture, error) <= largest_file && !error) return picture;
  const auto folder = get_media_cache_dir("img", picture);
  const std::filesystem::path otherwise = light ? picture : std::filesystem::path();
  if (!folder) return otherwise;
  const std::filesystem::path copy = *folder / "phone.jpg";
  static std::mutex making;  // who asks at the same time finds it made
  std::lock_guard held(making);
  if (std::filesystem::exists(copy, error)) return copy;
  const std::filesystem::path temporary = temporary_name(copy);
  if (write_smaller_copy(picture, temporary, "jpg", pixels) && put_in_place(temporary, copy)) return copy;
  std::filesystem::remove(temporary, error);
  return otherwise;
}

std::string_view mime_of(const std::filesystem::path& picture) {
  const std::string extension = lower_ascii(picture.extension().string());
  if (extension == ".png") return "image/png";
  if (extension == ".gif") return "image/gif";
  if (extension == ".bmp") return "image/bmp";
  if (extension == ".webp") return "image/webp";
  return "image/jpeg";
}

void send_thumbnail(App& app, const Reply& reply, const QueryPairs& query) {
  const auto id = parse_uuid(query_value(query, "id"));
  const CuePtr cue = id ? app.shared->find_cue(*id) : nullptr;
  const std::string thumbnail = cue ? list_cue_thumbnails(*cue).value_or("") : "";
  // A browser has six connections to us: a drive that has gone away must leave them to CUT.
  const auto answer = std::make_shared<Answer>();
  const bool read = !thumbnail.empty() && read_in_time(thumbnail, 3s, [thumbnail, answer] {
    const std::filesystem::path picture = picture_for_phones(thumbnail);
    *answer = {.type = mime_of(picture), .body = read_file(picture).value_or(""), .more_headers = "Cache-Control: max-age=5\r\n"};
  });
  if (!read || answer->body.empty()) return reply.send({"404 Not Found"});
  reply.send(*answer);
}

Answer run_function(App& app, const std::string& function, const Request& request) {
  constexpr std::string_view done = "Function completed successfully.";
  if (request.method == "HEAD") return {.body = std::string(done)};
  // Ourselves: the server of a table or a stream has sent us here.
  if (request.program.find("compatible; Zuno") != std::string::npos) {
    return {"403 Forbidden", "text/plain", "Zuno runs no functions for its own tables and streams"};
  }
  const std::string value = compose_function_value(function, query_value(request.query, "selectedname"),
                                                   query_value(request.query, "value"));
  const auto run = app.functions.run(function, query_value(request.query, "input"), value);
  if (!run) return {"500 Internal Server Error", "text/plain", run.error().full()};
  return {.body = std::string(done)};
}

void answer_request(App& app, Connection& connection, const Request& request) {
  const Reply reply(connection, request);
  const std::string& path = request.path;
  if (auto why = refusal(connection, request)) return reply.send({"403 Forbidden", "text/plain; charset=utf-8", std::move(*why)});
  if (request.method == "OPTIONS") return void(reply.write(permission));
  if (!may_pass(app, request, connection.peer().host())) {
    return reply.send({"401 Unauthorized", "text/plain", "Password required",
                       "WWW-Authenticate: Basic realm=\"Zuno\"\r\n"});
  }
  if (path.empty() || path == "/index.html" || path == "/tally") {
    return reply.send({.type = "text/html; charset=utf-8", .body = read_page_file("remote.html").value_or("")});
  }
  if (path == "/state.json") {
    const ShowState state = app.show_state(Freshness::Published);
    return reply.send({.type = "application/json", .body = build_state_json(state, app).dump()});
  }
  if (path == "/api") {
    const std::string function = query_value(request.query, "function");
    if (!function.empty()) return reply.send(run_function(app, function, request));
    const ShowState state = app.show_state(Freshness::Answered);
    return reply.send({.type = "text/xml; charset=utf-8", .body = build_state_xml(state)});
  }
  if (path == "/thumb") return send_thumbnail(app, reply, request.query);
  reply.send({"404 Not Found", "text/plain", "Not found"});
}

}  // namespace

void serve_http_connection(App& app, const ConnectionPtr& connection) {
  const auto request = read_request(connection);
  if (!request) return;
  answer_request(app, *connection, *request);
  connection->finish();
}

}  // namespace zuno
