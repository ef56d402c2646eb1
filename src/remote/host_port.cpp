/*
 * Finds the address behind a "host:port" text without holding up the caller. look_up() returns
 * what is known at once and, when the last question is 10 s old, starts a thread that runs
 * resolve_now(). Both sides share one Answer, whose lock is free while the name is resolved.
 */
#include "remote/host_port.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/thread.h"
#include "state/functions.h"

namespace zuno {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

static HostPort::Found resolve_now(const std::string& text) {
  // The last colon, so that an IPv6 host keeps its own: "::1:8000" is host ::1, port 8000.
  const size_t colon = text.rfind(':');
  const auto port =
      colon == text.npos ? std::nullopt : read_unsigned(std::string_view(text).substr(colon + 1), UINT16_MAX);
  if (!port) return {HostPort::State::Bad, {}};
  const auto addresses = resolve(std::string_view(text).substr(0, colon), static_cast<uint16_t>(*port), 8s);
  if (!addresses) return {HostPort::State::Bad, {}};
  return {HostPort::State::Found, address_for_datagrams(*addresses)};
}

SocketAddress address_for_datagrams(const std::vector<SocketAddress>& addresses) {
  const auto on_ipv4 = std::ranges::find_if(addresses, [](const auto& each) { return !each.host().contains(':'); });
  return on_ipv4 == addresses.end() ? addresses.front() : *on_ipv4;
}

HostPort::Found HostPort::look_up(const std::string& text) {
  Found known;
  {
    auto answer = answer_->lock();
    if (answer->text != text) *answer = Answer{text, {}, {}, false};
    known = answer->found;
    if (answer->asking || Clock::now() - answer->asked < 10s) return known;
    answer->asking = true;
    answer->asked = Clock::now();
  }
  // It holds the shared answer itself and may outlive this HostPort.
  start_detached("zuno-resolve", [shared = answer_, text, known] {
    const Found found = resolve_now(text);
    auto answer = shared->lock();
    // Another text has been asked for meanwhile, and its answer is not this thread's to change.
    if (answer->text != text) return;
    answer->asking = false;
    // A name server that fails for a moment darkens no tally light.
    if (found.state == HostPort::State::Found || known.state != HostPort::State::Found) answer->found = found;
  });
  return known;
}

}  // namespace zuno
