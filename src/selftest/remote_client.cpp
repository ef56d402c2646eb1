/*
 * Sends one GET request to a port of this computer, reads until no more data comes, and splits the
 * text into status and body.
 */
#include "selftest/remote_client.h"

#include <fmt/format.h>

#include <array>
#include <cstdlib>

#include "platform/sockets.h"

namespace zuno {

// Each of the headers must end with its own line break, since the blank line follows directly.
Result<RemoteAnswer> ask_remote_control(uint16_t port, std::string_view target, std::string_view headers) {
  using namespace std::chrono_literals;
  const ConnectionPtr connection = TRY(connect_tcp("127.0.0.1", port, 5s));
  TRY(connection->write_all(fmt::format("GET {} HTTP/1.1\r\nHost: localhost\r\n{}\r\n", target, headers), 5s));
  std::string text;
  std::array<uint8_t, 8192> room;
  while (true) {
    const ReadOutcome read = TRY(connection->read(room, 20s));
    if (read.state != ReadState::Data) break;
    text.append(reinterpret_cast<const char*>(room.data()), read.size);
  }
  const size_t head = text.find("\r\n\r\n");
  // An answer that isn't HTTP/1.1 or has no complete head gives status 0, not an error.
  if (!text.starts_with("HTTP/1.1 ") || head == text.npos) return RemoteAnswer{};
  // The status begins after the 9 characters of "HTTP/1.1 ".
  return RemoteAnswer{std::atoi(text.c_str() + 9), text.substr(head + 4)};
}

}  // namespace zuno
