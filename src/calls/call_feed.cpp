/*
 * Carries sound between a call's connection and the mixer through one feed for each room, found in
 * a table of weak pointers. Guest sound goes to the listeners at once, on the caller's thread;
 * sound that went to the guest is kept in a short rolling buffer.
 */
#include "calls/call_feed.h"

#include <algorithm>
#include <map>

namespace zuno {
namespace {

using namespace std::chrono_literals;

// A feed lives as long as somebody uses it: the page's connection, an input of the mixer.
using Feeds = Guarded<std::map<std::string, std::weak_ptr<CallFeed>, std::less<>>>;
Feeds& feeds() {
  static auto* all = new Feeds;  // threads use it until the process ends
  return *all;
}

}  // namespace

void CallFeed::add_guest_sound(const int16_t* samples, size_t frames) {
  last_heard_ = Clock::now();
  is_there_ = true;
  // Works on a copy, so no receiver runs under the lock and hear_guest can add listeners
  // meanwhile.
  for (const auto& each : listeners_.copy()) {
    if (const auto listener = each.lock()) listener->receiver(samples, frames);
  }
}

SoundDeviceUse CallFeed::hear_guest(SoundReceiver receiver) {
  const auto listener = std::make_shared<const Listener>(shared_from_this(), std::move(receiver));
  auto all = listeners_.lock();
  std::erase_if(*all, [](const auto& each) { return each.expired(); });
  all->push_back(listener);
  // The caller holds the only lasting share of the listener; the feed keeps a weak one, since the
  // listener owns the feed and would otherwise form a cycle. That ownership also keeps the flag's
  // address valid.
  return {listener, &is_there_};
}

bool CallFeed::is_active() const { return Clock::now() - last_heard_.load() < 2s; }

void CallFeed::note_returned(const std::vector<int16_t>& samples) {
  constexpr size_t kept = 300 * 48 * 2;
  auto all = returned_.lock();
  all->insert(all->end(), samples.begin(), samples.end());
  if (all->size() > kept) all->erase(all->begin(), all->end() - kept);
}

std::vector<int16_t> CallFeed::returned() {
  auto all = returned_.lock();
  return {all->begin(), all->end()};
}

CallFeedPtr find_call_feed(std::string_view room) {
  auto all = feeds().lock();
  const auto found = all->find(room);
  return found == all->end() ? nullptr : found->second.lock();
}

CallFeedPtr get_call_feed(std::string_view room) {
  auto all = feeds().lock();
  std::erase_if(*all, [](const auto& entry) { return entry.second.expired(); });
  if (const auto found = all->find(room); found != all->end()) {
    // The last user may let go after the sweep above; then the entry is overwritten with a new
    // feed below.
    if (CallFeedPtr feed = found->second.lock()) return feed;
  }
  auto feed = std::make_shared<CallFeed>();
  (*all)[std::string(room)] = feed;
  return feed;
}

std::optional<CallStatus> get_call_status(std::string_view room) {
  const CallFeedPtr feed = find_call_feed(room);
  if (!feed) return {};
  return CallStatus{feed->status(), feed->is_active()};
}

}  // namespace zuno
