#include "network/accept_clients.h"

#include <set>
#include <thread>

#include "base/guarded.h"
#include "base/thread.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// The connections of one server by their addresses. One device never keeps out all others, and a phone that has left is
// noticed only after a minute.
class Places {
 public:
  explicit Places(size_t most) : most_(most) {}
  bool take(const std::string& address) {
    auto taken = taken_.lock();
    if (taken->size() >= most_ || taken->count(address) >= most_ / 2) return false;
    taken->insert(address);
    return true;
  }
  void leave(const std::string& address) {
    auto taken = taken_.lock();
    taken->erase(taken->find(address));
  }

 private:
  const size_t most_;
  Guarded<std::multiset<std::string>> taken_;
};

}  // namespace

void accept_clients(const ListenerPtr& listener, const std::string& thread_name, const std::function<bool()>& goes_on,
                    const std::function<void(const ConnectionPtr& connection)>& serve, size_t most) {
  const auto places = std::make_shared<Places>(most);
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
