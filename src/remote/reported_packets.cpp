/*
 * Compares packets by their place in the report, so a shifted order sends more; one lost on the
 * way comes again with the next whole report.
 */
#include "remote/reported_packets.h"

namespace zuno {

void ReportedPackets::send(UdpSocket& socket, const SocketAddress& receiver, Packets packets) {
  const auto now = std::chrono::steady_clock::now();
  const bool whole = now - last_whole_ > std::chrono::seconds(2);
  for (size_t i = 0; i < packets.size(); ++i) {
    if (whole || i >= last_.size() || last_[i] != packets[i]) (void)socket.send_to(packets[i], receiver);
  }
  if (whole) last_whole_ = now;
  last_ = std::move(packets);
}

}  // namespace zuno
