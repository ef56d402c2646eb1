/*
 * Serves the guest page and the call messages over HTTP, and answers STUN over UDP on the same
 * port number. Each connection goes through serve_call_connection, which reads one request after
 * another and lets answer_call_request choose by path; messages end up in the shared CallRooms.
 * Accepting and STUN run on detached threads that share ownership of what they use, so they may
 * outlast the CallServer. Its destructor only tells them to end.
 */
#include "calls/call_server.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <thread>

#include "base/log.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "base/thread.h"
#include "calls/stun.h"
#include "model/call_source.h"
#include "network/accept_clients.h"
#include "platform/local_addresses.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto write_limit = 10s;
constexpr std::string_view api = "/api/v1/call/";

std::string_view reason(int status) {
  switch (status) {
    case 200: return "OK";
    case 204: return "No Content";
    case 400: return "Bad Request";
    case 403: return "Forbidden";
    case 404: return "Not Found";
    case 409: return "Conflict";
    // Also the text for any status not listed above, so a new one needs its own case.
    default: return "Service Unavailable";
  }
}

// Our own page asks from the program's local server, and carries nothing that another page could misuse.
bool send(Connection& connection, const CallRooms::Answer& answer, std::string_view type) {
  const std::string text = fmt::format(
      "HTTP/1.1 {} {}\r\nContent-Type: {}; charset=utf-8\r\nContent-Length: {}\r\nCache-Control: no-store\r\n"
      "Access-Control-Allow-Origin: *\r\nAccess-Control-Allow-Headers: Content-Type\r\nReferrer-Policy: no-referrer\r\n"
      "X-Content-Type-Options: nosniff\r\n\r\n",
      answer.status, reason(answer.status), type, answer.body.size()) + answer.body;
  return connection.write_all(text, write_limit).has_value();
}

bool is_open(Connection& connection) {
  std::array<uint8_t, 1> room;
  // A look without waiting: a time-out means that the connection is open and silent. Data, an end
  // or an error all count as no longer waiting.
  const auto read = connection.read(room, 0ms);
  return read && read->state == ReadState::TimedOut;  // whoever waits for an answer says nothing
}

CallRooms::Answer answer_message(Connection& connection, const HttpRequest& request, CallRooms& rooms) {
  const std::string_view rest = std::string_view(request.path).substr(api.size());
  // Without a slash this is the full length, so side becomes empty and is refused; substr with
  // npos as its start would throw. "abc/host" gives the room "abc" and the side "/host".
  const size_t slash = std::min(rest.find('/'), rest.size());
  const std::string_view room = rest.substr(0, slash), side = rest.substr(slash);
  if (side != "/host" && side != "/guest") return {404, "not found"};
  const CallSide place = side == "/host" ? CallSide::Host : CallSide::Guest;
  if (request.method == "POST") return rooms.post(room, place, request.body);
  // Checked here because get, unlike post, does not check the room's form itself.
  if (!is_call_id(room)) return {400, "bad room"};
  const QueryPairs query = parse_query(request.query);
  // What cannot be read as a number counts as 0. Messages are numbered from 1, so that confirms
  // none and returns all that wait.
  const uint64_t since = read_unsigned(query_value(query, "since"), UINT64_MAX).value_or(0);
  return rooms.get(room, place, query_value(query, "key"), query_value(query, "who"), since, [&] { return is_open(connection); });
}

// As long as the server runs, on each address of this computer: a browser takes an answer only from the one it asked.
void answer_stun_everywhere(uint16_t port, const std::shared_ptr<std::atomic<bool>>& ending) {
  std::map<std::string, UdpSocketPtr> open;
  while (!*ending) {
    const std::vector<std::string> addresses = local_addresses();
    std::erase_if(open, [&](const auto& entry) {
      if (std::ranges::find(addresses, entry.first) != addresses.end()) return false;
      // The answering thread has its own share of the socket, so dropping the entry alone would
      // not close it.
      entry.second->stop();
      return true;
    });
    for (const std::string& address : addresses) {
      if (open.contains(address)) continue;
      const auto socket = bind_udp(address, port);
      if (!socket) continue;  // tried again
      open.emplace(address, *socket);
      start_detached("zuno-stun", [socket = *socket] { answer_stun_requests(*socket); });
    }
    // Looks for changed addresses about every 5 s (50 times 100 ms), in short steps so that the
    // end of the server is noticed soon.
    for (int i = 0; i < 50 && !*ending; ++i) std::this_thread::sleep_for(100ms);
  }
  for (const auto& [address, socket] : open) socket->stop();
}

}  // namespace

bool answer_call_request(const ConnectionPtr& connection, const HttpRequest& request, CallRooms& rooms, const GuestPage& page) {
  // Answered before the path is looked at, so a browser's preflight question gets its permission
  // headers for any address.
  if (request.method == "OPTIONS") return send(*connection, {204, ""}, "text/plain");
  if (request.path.starts_with(api)) {
    const CallRooms::Answer answer = answer_message(*connection, request, rooms);
    return send(*connection, answer, answer.status == 200 ? "application/json" : "text/plain");
  }
  // Must come before the test for "/call/", which would take "call.js" for a room.
  if (request.path == "/call/call.js") return send(*connection, {200, page.script}, "text/javascript");
  if (request.path.starts_with("/call/")) {
    const bool valid = is_call_id(std::string_view(request.path).substr(6));
    return send(*connection, valid ? CallRooms::Answer{200, page.page} : CallRooms::Answer{400, "bad room"},
                valid ? "text/html" : "text/plain");
  }
  return send(*connection, {404, "not found"}, "text/plain");
}

void serve_call_connection(const ConnectionPtr& connection, CallRooms& rooms, const GuestPage& page, bool takes_hosts) {
  HttpReader reader(connection);
  const RequestLimits limits{.time = 30s, .body = 64 << 10};
  while (const auto request = reader.next(limits)) {
    if (!request->whole) return;
    // Turned away before the rooms see it, for reading as well as for sending: a get as host would
    // otherwise refresh or query the host's seat.
    const bool refused = !takes_hosts && request->path.starts_with(api) && request->path.ends_with("/host");
    const bool goes_on = refused ? send(*connection, {403, "bad key"}, "text/plain")
                                 : answer_call_request(connection, *request, rooms, page);
    if (!goes_on) return;
    // Leaves the loop instead of returning, so that the connection is finished in order after the
    // last answer.
    if (lower_ascii(request->header("connection")) == "close") break;
  }
  connection->finish();
}

Result<std::unique_ptr<CallServer>> CallServer::open(const std::string& address, uint16_t port, TlsIdentityPtr identity,
                                                     std::shared_ptr<CallRooms> rooms, std::shared_ptr<const GuestPage> page) {
  // The constructor is private, which make_unique could not reach.
  std::unique_ptr<CallServer> server(new CallServer);
  server->listener_ = TRY(listen_tcp(address, port, 1s));
  // Holds its own shares of identity, rooms and page, since a connection may still be served after
  // the CallServer is gone. The identity decides two things: whether the connection is encrypted,
  // and that hosts are refused on it.
  const auto serve = [identity, rooms = std::move(rooms), page = std::move(page)](const ConnectionPtr& plain) {
    const auto connection = identity ? accept_tls(plain, identity, 10s) : plain;
    // Our own page speaks with the rooms of this computer by another way.
    if (connection) serve_call_connection(*connection, *rooms, *page, !identity);
  };
  // A web server comes for all its visitors from one address, with up to four connections for each of 200 rooms.
  const size_t places = identity ? 128 : 1600;
  const bool runs = start_detached("zuno-call-port", [listener = server->listener_, ending = server->ending_, serve, places] {
    accept_clients(listener, "zuno-call-guest", [ending] { return !*ending; }, serve, places);
  });
  // The early return destroys the server, which stops the listener opened above.
  if (!runs) return fail("no thread");
  // The port is taken from the listener, so STUN answers on the one that is really open.
  start_detached("zuno-call-stun", [port = server->listener_->port(), ending = server->ending_] {
    answer_stun_everywhere(port, ending);
  });
  return server;
}

CallServer::~CallServer() {
  *ending_ = true;
  // The flag is set first, so an accept loop that wakes from the stop already sees that it should
  // end. There is no listener when open failed to get one.
  if (listener_) listener_->stop();
}

}  // namespace zuno
