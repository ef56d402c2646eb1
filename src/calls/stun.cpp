/*
 * Checks the type and fixed number of a datagram and builds the STUN reply that tells its sender
 * the address and port it was seen with. answer_stun works on the bytes alone and keeps no state.
 * answer_stun_requests feeds it from a socket, sends back what isn't empty, and holds its thread
 * until the socket is shut down.
 */
#include "calls/stun.h"

#include <arpa/inet.h>

#include <algorithm>
#include <thread>

namespace zuno {
namespace {

constexpr size_t head_size = 20;  // type, length, the fixed number, the question's own number
constexpr std::array<uint8_t, 4> fixed_number = {0x21, 0x12, 0xa4, 0x42};

std::vector<uint8_t> address_bytes(const std::string& host) {
  std::vector<uint8_t> bytes(16);
  // The buffer has room for an IPv6 address; an IPv4 one fills the first 4 bytes, and text that is
  // neither gives an empty result.
  if (inet_pton(AF_INET, host.c_str(), bytes.data()) == 1) {
    bytes.resize(4);
  } else if (inet_pton(AF_INET6, host.c_str(), bytes.data()) != 1) {
    bytes.clear();
  }
  return bytes;
}

}  // namespace

std::vector<uint8_t> answer_stun(std::span<const uint8_t> request, const SocketAddress& sender) {
  // The size is tested first, so that the reads up to byte 19 below stay inside the request.
  const bool asks = request.size() >= head_size && request[0] == 0 && request[1] == 1 &&
                    std::ranges::equal(request.subspan(4, 4), fixed_number);
  std::vector<uint8_t> address = address_bytes(sender.host());
  if (!asks || address.empty()) return {};
  // Written across with the numbers of the head: some routers change addresses wherever they find them.
  for (size_t i = 0; i < address.size(); ++i) address[i] ^= request[4 + i];
  // 0x2112 is the first half of the fixed number: port 50000 (0xc350) goes out as 0xe242.
  const auto port = static_cast<uint16_t>(sender.port() ^ 0x2112);
  const auto length = static_cast<uint8_t>(4 + address.size());
  std::vector<uint8_t> answer;
  answer.reserve(head_size + 4 + length);
  answer.insert(answer.end(), {0x01, 0x01, 0, static_cast<uint8_t>(length + 4)});
  answer.insert(answer.end(), request.begin() + 4, request.begin() + head_size);
  answer.insert(answer.end(), {0x00, 0x20, 0, length, 0, static_cast<uint8_t>(address.size() == 4 ? 1 : 2),
                               static_cast<uint8_t>(port >> 8), static_cast<uint8_t>(port)});
  answer.insert(answer.end(), address.begin(), address.end());
  return answer;
}

void answer_stun_requests(UdpSocket& socket) {
  using namespace std::chrono_literals;
  std::array<uint8_t, 1500> room;
  while (true) {
    const auto came = socket.receive(room, 1h);
    if (!came && came.error() == system_error(ESHUTDOWN)) return;
    // Without the pause, an error that lasts would make this loop spin.
    if (!came) std::this_thread::sleep_for(100ms);  // the network is gone for a moment
    if (!came || !*came) continue;
    const auto answer = answer_stun(std::span(room).first((*came)->size), (*came)->sender);
    if (!answer.empty()) (void)socket.send_to(answer, (*came)->sender);
  }
}

}  // namespace zuno
