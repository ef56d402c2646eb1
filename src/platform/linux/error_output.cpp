#include "platform/linux/error_output.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <thread>

#include "base/file_descriptor.h"
#include "base/thread.h"

namespace zuno {
namespace {

std::atomic<int> real_output{STDERR_FILENO};

// A file takes everything.
bool may_halt(int output) {
#ifdef __SANITIZE_ADDRESS__
  return false;  // the last words of a sanitizer would be lost
#else
  struct stat what {};
  return isatty(output) || (fstat(output, &what) == 0 && (S_ISFIFO(what.st_mode) || S_ISSOCK(what.st_mode)));
#endif
}

void hand_on(int pipe, int output) {
  char text[4096];  // a pipe that is ready takes as much without waiting
  bool is_halted = false;
  while (true) {
    const ssize_t size = read(pipe, text, sizeof text);
    if (size < 0 && errno == EINTR) continue;
    if (size <= 0) return;
    for (ssize_t written = 0; written < size;) {
      pollfd ready{output, POLLOUT, 0};
      is_halted = poll(&ready, 1, is_halted ? 0 : 100) <= 0;
      const ssize_t count = is_halted ? 0 : write(output, text + written, static_cast<size_t>(size - written));
      if (count <= 0) break;  // what a halted terminal does not take is lost
      written += count;
    }
  }
}

}  // namespace

ErrorOutput::ErrorOutput() {
  if (!may_halt(STDERR_FILENO)) return;
  const int real = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 3);
  // A terminal can be halted in the middle of a line: opened anew, it takes what it can and never lets us wait.
  int output = isatty(real) ? open("/proc/self/fd/2", O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC) : real;
  if (output < 0) output = real;
  int ends[2];
  if (real < 0 || pipe2(ends, O_CLOEXEC) != 0) return;
  pipe_ = ends[0];
  const FileDescriptor input(ends[1]);
  if (!start_detached("zuno-messages", [pipe = ends[0], output] { hand_on(pipe, output); })) return;
  real_output = real;
  dup2(input.get(), STDERR_FILENO);
}

ErrorOutput::~ErrorOutput() {
  if (real_output == STDERR_FILENO) return;
  dup2(real_output.exchange(STDERR_FILENO), STDERR_FILENO);
  int left = 0;
  for (int i = 0; i < 100 && ioctl(pipe_, FIONREAD, &left) == 0 && left > 0; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

int ErrorOutput::real() { return real_output; }

}  // namespace zuno
