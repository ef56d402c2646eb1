/*
 * Reads the receiving side of an RTMP connection from its socket: first the handshake in blocks of
 * a known size, then messages. next() hands the bytes to the reader, which keeps what is
 * incomplete, and sends pongs and acknowledgements over the same connection. Both ways of reading
 * note when something was last heard, which silence() measures from.
 */
#include "network/rtmp_link.h"

#include <algorithm>

#include "base/text.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr uint64_t acknowledge_after = 1'250'000;  // bytes; half of the window that we announce

}  // namespace

Result<Bytes> RtmpLink::read_block(size_t size, const StopFlag& stop, std::chrono::milliseconds limit) {
  Bytes block(size);
  const auto end = std::chrono::steady_clock::now() + limit;
  for (size_t filled = 0; filled < size;) {
    // Waits in short turns, so that `stop` and the time limit are looked at even while nothing
    // arrives.
    const ReadOutcome got = TRY(connection_->read(std::span(block).subspan(filled), 500ms));
    filled += got.size;
    if (got.state == ReadState::Ended) return fail(tr("connection closed", "kết nối đã đóng"));
    if (stop.is_set()) return fail("stopped");
    if (filled < size && std::chrono::steady_clock::now() > end) {
      return fail(tr("handshake timeout", "quá thời gian bắt tay"));
    }
  }
  heard_ = std::chrono::steady_clock::now();
  return block;
}

Result<std::optional<RtmpMessage>> RtmpLink::next(std::chrono::milliseconds limit) {
  for (bool read = false;;) {
    if (auto message = TRY(reader_.next())) {
      const auto answer = answer_user_control(*message);
      if (!answer) return message;
      TRY(send(*answer));
      continue;
    }
    // One call reads from the socket once at most. Messages already in the reader go out before
    // that, without waiting.
    if (std::exchange(read, true)) return std::nullopt;
    const ReadOutcome got = TRY(connection_->read(room_, limit));
    ended_ = got.state == ReadState::Ended;
    if (got.state != ReadState::Data) return std::nullopt;
    heard_ = std::chrono::steady_clock::now();
    reader_.add(ByteView(room_).first(got.size));
    received_ += got.size;
    if (received_ - acknowledged_ >= acknowledge_after) {
      acknowledged_ = received_;
      Bytes count;
      append_number<4>(count, received_);
      TRY(send(encode_rtmp_chunks(RtmpChunkStream::Control, 0, RtmpType::Acknowledgement, 0, count)));
    }
  }
}

}  // namespace zuno
