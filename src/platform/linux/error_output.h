#pragma once

namespace zuno {

// Whoever presses Ctrl+S in the terminal that started the program halts what is written there, and with it every process
// and thread that writes: the pages', the browser engine's, ours. While this lives, they write into a pipe, and a thread
// hands on what the terminal takes.
class ErrorOutput {
 public:
  ErrorOutput();
  ~ErrorOutput();
  ErrorOutput(const ErrorOutput&) = delete;

  // The real one, for a program that outlives this one.
  static int real();

 private:
  int pipe_ = -1;  // where the thread reads, until the last process that writes has ended
};

}  // namespace zuno
