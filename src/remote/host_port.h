#pragma once

#include <optional>
#include <string>

#include "base/guarded.h"
#include "platform/sockets.h"

namespace zuno {

// Which of a name's addresses (never none) to send to. Names such as localhost give their IPv6 address first, but desks
// and tally lights listen on IPv4, and nobody says that a datagram went astray.
SocketAddress address_for_datagrams(const std::vector<SocketAddress>& addresses);

// The address behind an operator's "host:port". A name is looked up beside the caller, who may be in the middle of a
// show, and again every 10 s.
class HostPort {
 public:
  enum class State { Unknown, Found, Bad };
  struct Found {
    State state = State::Unknown;
    SocketAddress address;
  };
  // Never waits.
  Found look_up(const std::string& text);

 private:
  struct Answer {
    std::string text;
    Found found;
    std::chrono::steady_clock::time_point asked;
    bool asking = false;
  };
  std::shared_ptr<Guarded<Answer>> answer_ = std::make_shared<Guarded<Answer>>();
};

}  // namespace zuno
