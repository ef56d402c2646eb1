#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "network/http_request.h"

namespace zuno {

// The web server on 127.0.0.1 from which our pages play live inputs, each under "/live/" and its key. Only our own pages
// are answered: any web page that is open on this computer could ask as well.

// Starts it at the first call. Its port is another one at every start of the program; 0 when there is none to be had.
uint16_t start_live_server();

// The address of a live picture.
std::string live_address(std::string_view key);

// Serves one connection on a thread of its own until it returns. The request's path is what follows the route's beginning.
using LiveRoute = std::function<void(const ConnectionPtr& connection, const HttpRequest& request)>;
// Other features answer below paths of their own ("/callhost/"). During set-up.
void add_live_route(std::string beginning, LiveRoute route);

}  // namespace zuno
