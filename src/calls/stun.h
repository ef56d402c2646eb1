#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/sockets.h"

namespace zuno {

// The answer to a browser's question by which address and port the internet sees it (RFC 8489); empty when it asked
// nothing of that kind.
std::vector<uint8_t> answer_stun(std::span<const uint8_t> request, const SocketAddress& sender);

// Answers all that come on the socket until it is stopped.
void answer_stun_requests(UdpSocket& socket);

}  // namespace zuno
