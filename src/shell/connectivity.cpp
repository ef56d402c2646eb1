/*
 * Keeps one flag that tells whether the web host can be reached. The loop tries a TCP connection
 * again and again and stores the outcome; `is_online` reads the atomic flag from other threads
 * without waiting.
 */
#include "shell/connectivity.h"

#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

#include "base/file_descriptor.h"
#include "base/log.h"
#include "base/text.h"
#include "model/cue_new.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

std::atomic<bool> online{true};

bool is_connected(const pollfd& answer) {
  // An event on the socket means only that the attempt is over, as a refused connection reports
  // one too. SO_ERROR tells them apart: 0 is connected.
  int problem = 0;
  socklen_t size = sizeof problem;
  return answer.revents && getsockopt(answer.fd, SOL_SOCKET, SO_ERROR, &problem, &size) == 0 && problem == 0;
}
}  // namespace

bool is_online() { return online; }

bool can_connect(const std::string& host, uint16_t port) {
  addrinfo wish{};
  wish.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wish, &found) != 0 || !found) return false;
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> list(found, freeaddrinfo);
  // All addresses at once: in many a hall the first one, by IPv6, leads nowhere, while every browser gets through.
  std::vector<FileDescriptor> connections;
  std::vector<pollfd> waiting;
  for (const addrinfo* address = list.get(); address; address = address->ai_next) {
    FileDescriptor connection(socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!connection) continue;
    if (connect(connection.get(), address->ai_addr, address->ai_addrlen) == 0) return true;
    if (errno != EINPROGRESS) continue;
    // The number is noted before the descriptor moves into `connections`, which keeps the socket
    // open while poll uses it.
    waiting.push_back({connection.get(), POLLOUT, 0});
    connections.push_back(std::move(connection));
  }
  // The 3 s begin after the name lookup, which has already blocked for as long as it needed.
  const auto end = Clock::now() + 3s;
  while (!waiting.empty() && Clock::now() < end) {
    poll(waiting.data(), waiting.size(), 100);
    if (std::ranges::any_of(waiting, is_connected)) return true;
    // What has answered without being connected has failed. Left in the list, it would make poll
    // return at once; when none remain, the loop ends early.
    std::erase_if(waiting, [](const pollfd& each) { return each.revents != 0; });
  }
  return false;
}

void connectivity_loop() {
  for (;;) {
    const bool now = can_connect(std::string(canva_web_host), 443);
    // The exchange yields the previous state in the same step, so only changes are logged. As the
    // flag starts true, a first success is silent.
    const bool before = online.exchange(now);
    if (now && !before) log_info("zuno", "{}", tr("Internet connection restored", "Đã có kết nối Internet"));
    if (!now && before) log_warn("zuno", "{}", tr("Internet connection lost (Canva)", "Mất kết nối Internet (Canva)"));
    std::this_thread::sleep_for(5s);
  }
}

}  // namespace zuno
