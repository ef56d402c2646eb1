/*
 * Cuts the byte stream of a connection into lines or into blocks of a given size. next and take
 * both draw on buffer_, which read_more fills, so bytes that arrive behind a line wait there for
 * the next call of either.
 */
#include "network/line_reader.h"

#include <utility>

namespace zuno {

LineReader::State LineReader::read_more(std::chrono::steady_clock::time_point deadline) {
  std::array<uint8_t, 8192> room;
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
  // Once the deadline has passed, this still asks, but with a wait of 0 instead of a negative one.
  const auto read = connection_->read(room, std::max(left, std::chrono::milliseconds(0)));
  if (!read) return State::Failed;
  if (read->state == ReadState::TimedOut) return State::TimedOut;
  if (read->state == ReadState::Ended) return State::Ended;
  buffer_.append(reinterpret_cast<const char*>(room.data()), read->size);
  return State::Line;
}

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
    // The next search starts here, so a line that comes in small pieces is not searched from its
    // start each time.
    searched_ = buffer_.size();
    if (searched_ > longest_line) return State::Failed;

    const State more = read_more(deadline);
    if (more == State::Ended) {
      line = std::exchange(buffer_, {});
      searched_ = 0;
    }
    if (more != State::Line) return more;
  }
}

LineReader::State LineReader::take(std::string& bytes, size_t size, std::chrono::milliseconds limit) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  // The size has no limit here, so the caller must set one. On failure, what has come stays in
  // buffer_.
  while (buffer_.size() < size) {
    if (const State more = read_more(deadline); more != State::Line) return more;
  }
  bytes = buffer_.substr(0, size);
  buffer_.erase(0, size);
  searched_ = 0;
  return State::Line;
}

}  // namespace zuno
