#include "shell/connectivity.h"

#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <memory>
#include <thread>

#include "base/file_descriptor.h"
#include "base/log.h"
#include "base/text.h"
#include "model/cue_new.h"

namespace zuno {

namespace {
std::atomic<bool> online{true};
}

bool is_online() { return online; }

bool can_connect(const std::string& host, uint16_t port) {
  addrinfo wish{};
  wish.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wish, &found) != 0 || !found) return false;
  std::unique_ptr<addrinfo, void (*)(addrinfo*)> list(found, freeaddrinfo);

  FileDescriptor connection(socket(found->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!connection) return false;
  if (connect(connection.get(), found->ai_addr, found->ai_addrlen) == 0) return true;
  if (errno != EINPROGRESS) return false;
  pollfd ready{connection.get(), POLLOUT, 0};
  if (poll(&ready, 1, 3000) != 1) return false;
  int problem = 0;
  socklen_t size = sizeof problem;
  return getsockopt(connection.get(), SOL_SOCKET, SO_ERROR, &problem, &size) == 0 && problem == 0;
}

void connectivity_loop() {
  for (;;) {
    const bool now = can_connect(std::string(canva_web_host), 443);
    const bool before = online.exchange(now);
    if (now && !before) log_info("zuno", "{}", tr("Internet connection restored", "Đã có kết nối Internet"));
    if (!now && before) log_warn("zuno", "{}", tr("Internet connection lost (Canva)", "Mất kết nối Internet (Canva)"));
    std::this_thread::sleep_for(std::chrono::seconds(5));
  }
}

}  // namespace zuno
