#pragma once

#include <chrono>
#include <optional>

#include "network/live_input.h"
#include "network/rtmp_protocol.h"
#include "platform/sockets.h"

namespace zuno {

// An RTMP connection on which we receive: acknowledges what arrives and answers pings. One thread.
class RtmpLink {
 public:
  explicit RtmpLink(ConnectionPtr connection) : connection_(std::move(connection)) {}
  ~RtmpLink() { connection_->stop(); }

  // A part of the handshake. Ends with an error after that time, or when `stop` is set.
  Result<Bytes> read_block(size_t size, const StopFlag& stop, std::chrono::milliseconds limit = std::chrono::seconds(10));
  Result<> send(ByteView bytes) { return connection_->write_all(bytes, std::chrono::seconds(10)); }

  // The next message, or none within the limit; then see whether the other side is gone.
  Result<std::optional<RtmpMessage>> next(std::chrono::milliseconds limit);
  void trust(bool trusted) { reader_.trust(trusted); }
  bool has_ended() const { return ended_; }
  std::chrono::steady_clock::duration silence() const { return std::chrono::steady_clock::now() - heard_; }
  std::string peer() const { return connection_->peer().text(); }

 private:
  ConnectionPtr connection_;
  RtmpReader reader_;
  Bytes room_ = Bytes(64 << 10);
  uint64_t received_ = 0, acknowledged_ = 0;
  std::chrono::steady_clock::time_point heard_ = std::chrono::steady_clock::now();
  bool ended_ = false;
};

}  // namespace zuno
