#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "calls/call_rooms.h"
#include "network/http_request.h"
#include "platform/sockets.h"
#include "platform/tls_server.h"

namespace zuno {

// What a call server hands to guests' browsers.
struct GuestPage {
  std::string page, script;
};

// Answers one request: the guest page under "/call/" and the room, its script, the messages under "/api/v1/call/". False
// when the connection takes no more.
bool answer_call_request(const ConnectionPtr& connection, const HttpRequest& request, CallRooms& rooms, const GuestPage& page);
// Answers all requests of a connection until it ends. Where guests alone come, nobody opens a room, or takes one over.
void serve_call_connection(const ConnectionPtr& connection, CallRooms& rooms, const GuestPage& page, bool takes_hosts = true);

// The port that guests come to, as long as this lives: the page and the messages over TCP, and on UDP the answer to a
// browser that asks how it is seen from here (STUN), without which it finds no way through a router.
class CallServer {
 public:
  // Without `identity`: unencrypted, for a web server that stands before it.
  static Result<std::unique_ptr<CallServer>> open(const std::string& address, uint16_t port, TlsIdentityPtr identity,
                                                  std::shared_ptr<CallRooms> rooms, std::shared_ptr<const GuestPage> page);
  ~CallServer();

 private:
  CallServer() = default;
  ListenerPtr listener_;
  std::shared_ptr<std::atomic<bool>> ending_ = std::make_shared<std::atomic<bool>>(false);
};

}  // namespace zuno
