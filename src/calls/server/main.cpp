// The call server for guests who are not in the house's network: runs on any machine that the internet reaches, behind a
// web server with a real certificate. Zuno finds it by ZUNO_CALL_SERVER, the address of that web server.
//   zuno-call-server [ADDRESS [PORT]]      listens at 127.0.0.1, port 8090
#include <cstdio>
#include <thread>

#include "base/numbers.h"
#include "calls/call_server.h"
#include "calls/server/guest_page.h"

int main(int count, char** words) {
  using namespace zuno;
  const std::string address = count > 1 ? words[1] : "127.0.0.1";
  const auto port = read_unsigned(count > 2 ? words[2] : "8090", UINT16_MAX);
  if (!port) {
    std::fputs("usage: zuno-call-server [ADDRESS [PORT]]\n", stderr);
    return 2;
  }
  const auto server = CallServer::open(address, static_cast<uint16_t>(*port), nullptr, std::make_shared<CallRooms>(static_cast<uint16_t>(*port)),
                                       std::make_shared<const GuestPage>(built_in_guest_page()));
  if (!server) {
    std::fprintf(stderr, "%s:%u: %s\n", address.c_str(), static_cast<unsigned>(*port), server.error().full().c_str());
    return 1;
  }
  while (true) std::this_thread::sleep_for(std::chrono::hours(1));
}
