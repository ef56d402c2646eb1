#pragma once

#include <optional>
#include <string>

#include "base/guarded.h"
#include "platform/sockets.h"

namespace zuno {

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

// The packets of a report that is sent again and again: whole every 2 s, and between only what has changed.
class ReportedPackets {
 public:
  using Packets = std::vector<std::vector<uint8_t>>;
  void send(UdpSocket& socket, const SocketAddress& receiver, Packets packets);
  // The next report is sent whole.
  void forget() { last_.clear(); }

 private:
  Packets last_;
  std::chrono::steady_clock::time_point last_whole_ = std::chrono::steady_clock::now() - std::chrono::seconds(10);
};

}  // namespace zuno
