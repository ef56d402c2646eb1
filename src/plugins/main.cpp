// Runs the plug-ins of one microphone or of the Master: `zuno-plugins`, started by Zuno. Its standard input is a socket
// for messages, descriptor 3 the memory in which the sound comes (audio/plugin_messages.h). Apart from Zuno, so that no
// fault of a plug-in can end the show.

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>
#include <xmmintrin.h>

#include <cerrno>
#include <csignal>
#include <mutex>

#include "base/log.h"
#include "base/thread.h"
#include "platform/shared_memory.h"
#include "plugins/chain.h"

namespace {

using namespace zuno;

void send_line(int socket, std::string line) {
  static std::mutex one_at_a_time;
  std::lock_guard held(one_at_a_time);
  line += '\n';
  for (size_t sent = 0; sent < line.size();) {
    const ssize_t count = ::send(socket, line.data() + sent, line.size() - sent, MSG_NOSIGNAL);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return;
    sent += static_cast<size_t>(count);
  }
}

// The program ends with its socket, whatever the plug-ins do.
void hear_requests(int socket, const std::function<void(PluginRequest)>& take) {
  std::string received;
  std::vector<char> buffer(1 << 16);
  for (;;) {
    const ssize_t count = read(socket, buffer.data(), buffer.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) _exit(0);
    size_t searched = received.size();
    received.append(buffer.data(), static_cast<size_t>(count));
    for (size_t end; (end = received.find('\n', searched)) != std::string::npos; searched = 0) {
      if (auto request = record_from_text<PluginRequest>(std::string_view(received).substr(0, end))) take(std::move(*request));
      received.erase(0, end + 1);
    }
  }
}

void process_sound(PluginBlock& block, vst::Chain& chain) {
  prefer_this_thread();
  _mm_setcsr(_mm_getcsr() | 0x8040);  // numbers near zero become zero: after silence, effects would work on them for ever
  for (uint32_t done = block.answered;;) {
    wait_for_change(block.asked, done);
    done = block.asked;
    chain.process(block.samples.data(), std::min(block.frames, PluginBlock::most_frames));
    block.answered = done;
    wake_waiting(block.answered);
  }
}

}  // namespace

int main() {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // also while a plug-in keeps everything from running
  // Neither what a plug-in reads nor a program that it starts gets hold of the socket.
  const int socket = fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 3);
  const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
  if (socket < 0 || nothing < 0 || dup2(nothing, STDIN_FILENO) < 0) return 1;
  fcntl(3, F_SETFD, FD_CLOEXEC);
  const auto memory = SharedMemory::open(FileDescriptor(3), sizeof(PluginBlock));
  if (!memory) {
    log_error("zuno::plugins", "{}", memory.error().full());
    return 1;
  }
  static vst::RunLoop loop;
  static vst::Chain chain(loop, memory->as<PluginBlock>(), [socket](const PluginAnswer& news) { send_line(socket, record_to_text(news)); });
  start_detached("zuno-vst-io", [socket] {
    hear_requests(socket, [socket](PluginRequest request) {
      loop.post([socket, request = std::move(request)] { send_line(socket, record_to_text(chain.serve(request))); });
    });
  });
  start_detached("zuno-vst-sound", [&] { process_sound(memory->as<PluginBlock>(), chain); });
  loop.run([] { chain.tend(); });
}
