#include "network/accept_clients.h"

#include <set>
#include <thread>

#include "base/guarded.h"
#include "base/thread.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr size_t most_connections = 128;  // of one server; a phone that has left is noticed only after a minute

// The connections of one server by their addresses. One device never keeps out all others.
class Places {
 public:
  bool take(const std::string& address) {
    auto taken = taken_.lock();
    if (taken->size() >= most_connections || taken->count(address) >= most_connections / 2) return false;
    taken->insert(address);
    return true;
  }
  void leave(const std::string& address) {
    auto taken = taken_.lock();
    taken->erase(taken->find(address));
  }

 private:
  Guarded<std::multiset<std::string>> taken_;
};

}  // namespace

void accept_clients(const ListenerPtr& listener, const std::string& thread_name, const std::function<bool()>& goes_on,
                    const std::function<void(const ConnectionPtr& connection)>& serve) {
  const auto places = std::make_shared<Places>();
  while (goes_on()) {
    auto accepted = listener->accept(1h);
    if (!accepted) {
      if (goes_on()) std::this_thread::sleep_for(200ms);  // no descriptors left, for a moment
      continue;
    }
    if (!*accepted) continue;
    const std::string address = (*accepted)->peer().host();
    if (!places->take(address)) continue;
    const bool started = start_detached(thread_name, [connection = *accepted, places, address, serve] {
      guarded("network client", [&] { serve(connection); });
      places->leave(address);
    });
    if (!started) places->leave(address);
  }
}

}  // namespace zuno
