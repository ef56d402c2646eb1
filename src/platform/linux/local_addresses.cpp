/*
 * Collects the IP addresses of this computer's running network interfaces as text; if the system
 * can't list them, the result is empty.
 */
#include "platform/local_addresses.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>

namespace zuno {

std::vector<std::string> local_addresses() {
  std::vector<std::string> all;
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return all;
  for (const ifaddrs* each = first; each; each = each->ifa_next) {
    // Stays empty for link-local IPv6 and for other address families, which are then left out.
    char text[INET6_ADDRSTRLEN] = "";
    // An interface without an address has a null pointer here.
    if (!each->ifa_addr || !(each->ifa_flags & IFF_RUNNING)) continue;
    if (each->ifa_addr->sa_family == AF_INET) {
      inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(each->ifa_addr)->sin_addr, text, sizeof(text));
    } else if (each->ifa_addr->sa_family == AF_INET6) {
      const auto& address = reinterpret_cast<const sockaddr_in6*>(each->ifa_addr)->sin6_addr;
      if (!IN6_IS_ADDR_LINKLOCAL(&address)) inet_ntop(AF_INET6, &address, text, sizeof(text));
    }
    if (*text) all.emplace_back(text);
  }
  freeifaddrs(first);
  return all;
}

}  // namespace zuno
