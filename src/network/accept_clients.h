#pragma once

#include <functional>
#include <string>

#include "platform/sockets.h"

namespace zuno {

// Serves everybody who connects on a thread of their own, as long as `goes_on` says; whoever ends it stops the listener.
// For ports that anybody in the network can reach: one address gets half of the places at most.
void accept_clients(const ListenerPtr& listener, const std::string& thread_name, const std::function<bool()>& goes_on,
                    const std::function<void(const ConnectionPtr& connection)>& serve, size_t places = 128);

}  // namespace zuno
