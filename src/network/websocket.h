#pragma once

#include <mutex>
#include <optional>

#include "network/http_request.h"

namespace zuno {

// The answer to a browser's Sec-WebSocket-Key.
std::string websocket_accept_value(std::string_view key);
// The bytes of one whole frame as a server sends it.
std::vector<uint8_t> websocket_frame(uint8_t opcode, std::span<const uint8_t> payload);

// The server's half of a connection on which a page and the program exchange messages at any time. One thread receives,
// any may send.
class WebSocket {
 public:
  // Answers a page's request for one. An error when it is none.
  static Result<std::unique_ptr<WebSocket>> accept(ConnectionPtr connection, const HttpRequest& request);

  struct Message {
    bool is_text = false;
    std::string bytes;
  };
  // None when nothing came within the limit; an error once the page has left, or has sent nonsense or more than 1 MiB.
  Result<std::optional<Message>> receive(std::chrono::milliseconds limit);
  Result<> send(std::string_view text);
  Result<> send(std::span<const uint8_t> bytes);
  // Ends the waiting of all.
  void stop() { connection_->stop(); }

 private:
  explicit WebSocket(ConnectionPtr connection) : connection_(std::move(connection)) {}
  Result<> send_frame(uint8_t opcode, std::span<const uint8_t> payload);
  // Takes one frame out of what has come; false when it isn't whole yet.
  struct Frame {
    uint8_t opcode = 0;
    bool last = true;
    std::string payload;
  };
  Result<std::optional<Frame>> take_frame();

  ConnectionPtr connection_;
  std::string arrived_;
  std::optional<Message> begun_;  // its last part is still to come
  std::mutex sending_;
};

}  // namespace zuno
