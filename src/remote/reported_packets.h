#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "platform/sockets.h"

namespace zuno {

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
