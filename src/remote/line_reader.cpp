/*
 * Cuts a byte stream into lines, newline included. What stands behind the newline waits in buffer_
 * for the next call, so a timeout loses no bytes.
 */
#include "remote/line_reader.h"

#include <utility>

namespace zuno {

LineReader::State LineReader::next(std::string& line, std::chrono::milliseconds limit) {
  constexpr size_t longest_line = 64 << 10;
  const auto deadline = std::chrono::steady_clock::now() + limit;
  while (true) {
    if (const size_t end = buffer_.find('\n', searched_); end != buffer_.npos) {
      line = buffer_.substr(0, end + 1);
      buffer_.erase(0, end + 1);
      searched_ = 0;
      return State::Line;
    }
    // The next search begins at the new bytes, so a line that comes in pieces isn't scanned from
    // its start again.
    searched_ = buffer_.size();
    if (searched_ > longest_line) return State::Failed;

    std::array<uint8_t, 8192> room;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    const auto read = connection_->read(room, std::max(left, std::chrono::milliseconds(0)));
    if (!read) return State::Failed;
    if (read->state == ReadState::TimedOut) return State::TimedOut;
    if (read->state == ReadState::Ended) {
      // An unfinished last line goes out together with Ended; it may be empty.
      line = std::exchange(buffer_, {});
      searched_ = 0;
      return State::Ended;
    }
    buffer_.append(reinterpret_cast<const char*>(room.data()), read->size);
  }
}

}  // namespace zuno
