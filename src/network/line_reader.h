#pragma once

#include <string>

#include "platform/sockets.h"

namespace zuno {

// Reads a connection line by line.
class LineReader {
 public:
  explicit LineReader(ConnectionPtr connection) : connection_(std::move(connection)) {}

  // The whole next line with its end. Ended: the other side sends no more; what it sent last without a line's end is in
  // `line`, too. Failed: broken off, or a line of more than 64 KiB.
  enum class State { Line, TimedOut, Ended, Failed };
  State next(std::string& line, std::chrono::milliseconds limit);
  // The next `size` bytes, whatever they are: Line when all have come.
  State take(std::string& bytes, size_t size, std::chrono::milliseconds limit);

 private:
  State read_more(std::chrono::steady_clock::time_point deadline);

  ConnectionPtr connection_;
  std::string buffer_;
  size_t searched_ = 0;
};

}  // namespace zuno
