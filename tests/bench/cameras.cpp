// rooms: control
// How fast a remote-controlled camera gets its Stop while another one is dead and has commands waiting. Beside it a
// plain connection to the same camera.
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdio>
#include <thread>

#include "control/ptz_cameras.h"
#include "platform/sockets.h"

using namespace zuno;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

void print(const char* what, std::vector<double> times) {
  std::ranges::sort(times);
  std::printf("%-30s %4zu times   median %6.2f ms   slowest %6.2f ms\n", what, times.size(), times[times.size() / 2],
              times.back());
}

// Milliseconds from `send` until that many bytes are there.
template <class Send>
double time_until_received(Connection& camera, size_t bytes, Send send) {
  std::array<uint8_t, 64> room;
  const auto began = Clock::now();
  send();
  for (size_t all = 0; all < bytes;) all += camera.read(room, 10s)->size;
  return std::chrono::duration<double, std::milli>(Clock::now() - began).count();
}

// A port where every further connection times out: its short queue is full.
uint16_t dead_port() {
  static std::vector<ConnectionPtr> held;
  const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  socklen_t size = sizeof address;
  bind(socket, reinterpret_cast<sockaddr*>(&address), size);
  listen(socket, 0);
  getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
  while (auto connection = connect_tcp("127.0.0.1", ntohs(address.sin_port), 300ms)) held.push_back(*connection);
  return ntohs(address.sin_port);
}

}  // namespace

int main() {
  constexpr int rounds = 200;
  const auto listener = *listen_tcp("127.0.0.1", 0);
  const PtzCam dead{"dead", "Dead", "127.0.0.1", dead_port(), "tcp", 1, ""};
  const PtzCam live{"live", "Live", "127.0.0.1", listener->port(), "tcp", 1, ""};

  const auto plain = *connect_tcp("127.0.0.1", listener->port(), 10s);
  const auto plain_end = *listener->accept(10s);
  std::vector<double> reference;
  const std::array<uint8_t, 15> stop{};
  for (int i = 0; i < rounds; ++i) {
    reference.push_back(time_until_received(*plain_end, stop.size(), [&] { (void)plain->write_all(stop, 10s); }));
  }
  print("a plain connection", std::move(reference));

  const auto moved = queue_ptz_cmd(live, PtzMove{1, 0});
  const auto camera = *listener->accept(10s);
  std::array<uint8_t, 64> room;
  (void)camera->read(room, 10s);
  std::vector<double> stops;
  for (int i = 0; i < rounds; ++i) {
    queue_ptz_cmd(dead, PtzRecall{1});
    queue_ptz_cmd(dead, PtzMove{1, 0});
    stops.push_back(time_until_received(*camera, stop.size(), [&] { queue_ptz_cmd(live, PtzStop{}); }));
    std::this_thread::sleep_for(10ms);
  }
  print("Stop beside a dead camera", std::move(stops));
  const auto began = Clock::now();
  const auto failure = send_ptz_cmd({"dead too", "Dead", "127.0.0.1", dead.port, "tcp", 1, ""}, PtzHome{});
  std::printf("the dead one: %s, after %.0f ms\n", failure ? "sent" : failure.error().full().c_str(),
              std::chrono::duration<double, std::milli>(Clock::now() - began).count());
  std::fflush(nullptr);
  std::_Exit(0);  // what waits for the dead one would take minutes
}
