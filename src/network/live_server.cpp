/*
 * Answers HTTP requests on a loopback port, chiefly with endless MP4 streams of live channels. One
 * detached thread accepts connections and gives each a thread of its own, which reads one request,
 * checks its origin and calls the first route whose beginning fits. A live channel's answer is the
 * init segment, then the backlog, then new pieces as they arrive, until the page leaves or the
 * channel closes. The route table is shared between these threads behind a lock.
 */
#include "network/live_server.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/guarded.h"
#include "base/log.h"
#include "base/thread.h"
#include "network/live_channel.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr RequestLimits limits{.body = 64 << 10};
constexpr auto patience = 10s;

struct Route {
  std::string beginning;
  LiveRoute serve;
};
Guarded<std::vector<Route>>& routes() {
  static Guarded<std::vector<Route>> all;
  return all;
}

void refuse(Connection& connection, std::string_view status) {
  (void)connection.write_all(
      fmt::format("HTTP/1.1 {}\r\nContent-Length: 0\r\nConnection: close\r\n\r\n", status), patience);
  connection.finish();
}

// Whether the page is still there. It says nothing while it listens.
bool is_open(Connection& connection) {
  std::array<uint8_t, 256> room;
  // With a limit of 0 ms this only takes a look: an ended stream or a read error means gone, and
  // bytes that did come are thrown away.
  const auto read = connection.read(room, 0ms);
  return read && read->state != ReadState::Ended;
}

void serve_live_channel(const ConnectionPtr& listener, const HttpRequest& request) {
  Connection& connection = *listener;
  const LiveChannelPtr channel = find_live_channel(request.path);
  if (!channel) return refuse(connection, "404 Not Found");
  if (request.query == "active") {
    (void)connection.write_all(fmt::format("HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\nCache-Control: no-store\r\n"
                                           "Access-Control-Allow-Origin: *\r\nContent-Length: 1\r\nConnection: close\r\n\r\n{:d}",
                                           channel->get_live_status().active),
                               patience);
    return connection.finish();
  }
  auto stream = channel->subscribe_live_channel(NewFormat::Follow);
  // A channel without a format yet gives no subscription. Between tries it waits at most half a
  // second, so that a page that has left is noticed and its thread ends.
  while (!stream) {
    if (!is_open(connection)) return;
    if (!channel->wait_for_format(500ms)) return refuse(connection, "404 Not Found");
    stream = channel->subscribe_live_channel(NewFormat::Follow);
  }
  // The page shows nothing before it has all that came before this moment: it would show the past.
  size_t backlog = stream->init->size();
  for (const LivePiece& piece : stream->backlog) backlog += piece.data->size();
  const std::string head = fmt::format(
      "HTTP/1.1 200 OK\r\nContent-Type: video/mp4\r\nCache-Control: no-store\r\nConnection: close\r\n"
      "Access-Control-Allow-Origin: *\r\nAccess-Control-Expose-Headers: X-Codecs, X-Backlog\r\n"
      "X-Codecs: {}\r\nX-Backlog: {}\r\n\r\n",
      stream->codecs, backlog);
  if (!connection.write_all(head, patience) || !connection.write_all(*stream->init, patience)) return;
  for (LivePiece& piece : stream->backlog) {
    if (!connection.write_all(*piece.data, patience)) return;
    // Lets go of each piece once it is written, so that this thread does not hold the whole
    // backlog while a slow page reads it.
    piece.data.reset();
  }
  for (;;) {
    auto piece = stream->pieces.receive_for(500ms);
    if (piece.state == ReceiveState::Closed) return;
    if (!piece ? !is_open(connection) : !connection.write_all(*piece->data, patience)) return;
  }
}

void serve_live_connection(const ConnectionPtr& connection) {
  auto request = HttpReader(connection).next(limits);
  if (!request || !request->whole) return;

  const std::string origin = request->header("origin");
  const bool ours = origin.empty() || origin == "zuno://app" || origin == fmt::format("http://127.0.0.1:{}", start_live_server());
  if (!ours) return refuse(*connection, "403 Forbidden");

  LiveRoute serve;
  {
    // The handler is copied out and the lock released before it runs: a stream lasts as long as
    // its page, and other connections would wait for the table all that time. The path loses the
    // beginning: "/live/abc" becomes "abc".
    auto all = routes().lock();
    const auto route = std::ranges::find_if(*all, [&](const Route& each) { return request->path.starts_with(each.beginning); });
    if (route != all->end()) {
      serve = route->serve;
      request->path.erase(0, route->beginning.size());
    }
  }
  if (!serve) return refuse(*connection, "404 Not Found");
  serve(connection, *request);
}

void run_live_accept_loop(TcpListener& listener) {
  for (;;) {
    auto accepted = listener.accept(10s);
    if (!accepted) {
      std::this_thread::sleep_for(100ms);  // out of descriptors, perhaps only for a moment
    } else if (*accepted) {
      start_detached("zuno-live-conn", [connection = std::move(*accepted)] { serve_live_connection(connection); });
    }
  }
}

}  // namespace

uint16_t start_live_server() {
  // The first caller starts the server while others wait for the port. The route is entered before
  // the accept thread starts, so the first request finds it. A failure is kept too: the port stays
  // 0 and listening is not tried again.
  static const uint16_t port = [] {
    auto listener = listen_tcp("127.0.0.1", 0);
    if (!listener) {
      log_error("zuno::live", "live pictures cannot be shown: {}", listener.error().full());
      return uint16_t{0};
    }
    add_live_route("/live/", serve_live_channel);
    const uint16_t chosen = (*listener)->port();
    start_detached("zuno-live-http", [listener = std::move(*listener)] { run_live_accept_loop(*listener); });
    return chosen;
  }();
  return port;
}

std::string live_address(std::string_view key) {
  return fmt::format("http://127.0.0.1:{}/live/{}", start_live_server(), key);
}

void add_live_route(std::string beginning, LiveRoute route) {
  routes().lock()->push_back({std::move(beginning), std::move(route)});
}

}  // namespace zuno
