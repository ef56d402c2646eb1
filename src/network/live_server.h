#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/sockets.h"

namespace zuno {

// The web server on 127.0.0.1 from which our pages play live inputs, each under "/live/" and its key. Only our own pages
// are answered: any web page that is open on this computer could ask as well.

// Starts it at the first call. Its port is another one at every start of the program; 0 when there is none to be had.
uint16_t start_live_server();

// The address of a live picture.
std::string live_address(std::string_view key);

struct LiveRequest {
  std::string path;  // what follows the route's beginning, without the query
  std::string query;
  std::string head;  // all of it, as it came
};
// Serves one connection on a thread of its own until it returns.
using LiveRoute = std::function<void(Connection& connection, const LiveRequest& request)>;
// Other features answer below paths of their own ("/callhost/"). During set-up.
void add_live_route(std::string beginning, LiveRoute route);

// Of a request's head; empty when it has none. Names are compared without regard to case.
std::string http_header(std::string_view head, std::string_view name);

}  // namespace zuno
