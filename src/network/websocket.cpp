/*
 * Turns an HTTP request into the server's end of a WebSocket and translates between frames on the
 * connection and whole messages. receive() cuts frames out of `arrived_` with take_frame(),
 * gathers their payloads in `begun_` and reads from the connection only when no whole frame is
 * left. Both buffers outlive a call, so a message may come in over several calls that time out.
 * Every frame sent passes through send_frame(), also the answers that receive() gives by itself.
 */
#include "network/websocket.h"

#include <openssl/sha.h>

#include "base/base64.h"
#include "base/strings.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr uint8_t more_of_it = 0, text = 1, binary = 2, goodbye = 8, ping = 9, pong = 10;
constexpr size_t longest_message = 1 << 20;
constexpr auto patience = 5s;

std::span<const uint8_t> bytes_of(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

uint64_t big_endian(std::string_view bytes) {
  uint64_t value = 0;
  // The cast matters where char is signed: a byte of 0x80 or more would otherwise set all the
  // higher bits. 0x01 0x2c gives 300.
  for (char byte : bytes) value = value << 8 | static_cast<uint8_t>(byte);
  return value;
}

}  // namespace

std::string websocket_accept_value(std::string_view key) {
  const std::string both = std::string(trimmed(key)) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  std::array<uint8_t, SHA_DIGEST_LENGTH> digest;
  SHA1(reinterpret_cast<const uint8_t*>(both.data()), both.size(), digest.data());
  return encode_base64({reinterpret_cast<const char*>(digest.data()), digest.size()});
}

std::vector<uint8_t> websocket_frame(uint8_t opcode, std::span<const uint8_t> payload) {
  std::vector<uint8_t> frame{static_cast<uint8_t>(0x80 | opcode)};
  // Most significant byte first: 300 in two bytes is shifted by 8, then by 0, and gives 1 and 44.
  const auto append_length = [&](int bytes) {
    while (bytes-- > 0) frame.push_back(static_cast<uint8_t>(payload.size() >> (8 * bytes)));
  };
  if (payload.size() <= 125) {
    append_length(1);
  } else if (payload.size() <= 65535) {
    frame.push_back(126);
    append_length(2);
  } else {
    frame.push_back(127);
    append_length(8);
  }
  frame.insert(frame.end(), payload.begin(), payload.end());
  return frame;
}

Result<std::unique_ptr<WebSocket>> WebSocket::accept(ConnectionPtr connection, const HttpRequest& request) {
  const std::string key = request.header("sec-websocket-key");
  if (lower_ascii(request.header("upgrade")) != "websocket" || key.empty()) return fail("no WebSocket");
  TRY(connection->write_all("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                            "Sec-WebSocket-Accept: " + websocket_accept_value(key) + "\r\n\r\n", patience));
  return std::unique_ptr<WebSocket>(new WebSocket(std::move(connection)));
}

Result<std::optional<WebSocket::Frame>> WebSocket::take_frame() {
  if (arrived_.size() < 2) return std::nullopt;
  const auto first = static_cast<uint8_t>(arrived_[0]), second = static_cast<uint8_t>(arrived_[1]);
  if (!(second & 0x80) || first & 0x70) return fail("unreadable frame");  // browsers mask what they send
  size_t head = 2;
  uint64_t length = second & 0x7f;
  if (length >= 126) {
    const size_t digits = length == 126 ? 2 : 8;
    head += digits;
    if (arrived_.size() < head) return std::nullopt;
    length = big_endian(std::string_view(arrived_).substr(2, digits));
  }
  // Checked before anything is added to it: a length near 2^64 would wrap the sum below and pass
  // for a frame that is whole.
  if (length > longest_message) return fail("message too long");
  if (arrived_.size() < head + 4 + length) return std::nullopt;
  Frame frame{static_cast<uint8_t>(first & 0x0f), (first & 0x80) != 0, arrived_.substr(head + 4, length)};
  // Four mask bytes stand between head and payload and are used in turn: payload byte 5 goes with
  // mask byte 1.
  for (size_t i = 0; i < frame.payload.size(); ++i) frame.payload[i] ^= arrived_[head + i % 4];
  arrived_.erase(0, head + 4 + length);
  return frame;
}

Result<std::optional<WebSocket::Message>> WebSocket::receive(std::chrono::milliseconds limit) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  while (true) {
    while (auto frame = TRY(take_frame())) {
      if (frame->opcode == goodbye) {
        (void)send_frame(goodbye, {});
        return fail("the page has left");
      }
      if (frame->opcode == ping) TRY(send_frame(pong, bytes_of(frame->payload)));
      // Control frames may come between the parts of a message, so they leave `begun_` alone.
      if (frame->opcode > binary) continue;
      // A continuation needs a message under way, and a new text or binary frame needs that there
      // is none. The kind is kept from the first part.
      if ((frame->opcode == more_of_it) != begun_.has_value()) return fail("unreadable frame");
      if (!begun_) begun_ = Message{frame->opcode == text, ""};
      begun_->bytes += frame->payload;
      if (begun_->bytes.size() > longest_message) return fail("message too long");
      if (frame->last) return std::exchange(begun_, std::nullopt);
    }
    std::array<uint8_t, 16384> room;
    // Rounded up, since the last 0.4 ms would otherwise become 0 and end the wait early. Past the
    // deadline the read gets 0, not a negative time.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    const ReadOutcome read = TRY(connection_->read(room, std::max(left, 0ms)));
    if (read.state == ReadState::Ended) return fail("the page has left");
    if (read.state == ReadState::TimedOut) return std::nullopt;
    arrived_.append(reinterpret_cast<const char*>(room.data()), read.size);
  }
}

Result<> WebSocket::send_frame(uint8_t opcode, std::span<const uint8_t> payload) {
  // Held for the whole frame: a pong from the receiving thread must not land inside a message that
  // another thread is writing.
  std::lock_guard held(sending_);
  return connection_->write_all(websocket_frame(opcode, payload), patience);
}
Result<> WebSocket::send(std::string_view message) { return send_frame(text, bytes_of(message)); }
Result<> WebSocket::send(std::span<const uint8_t> bytes) { return send_frame(binary, bytes); }

}  // namespace zuno
