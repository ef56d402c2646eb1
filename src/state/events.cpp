#include "state/events.h"

#include <fmt/format.h>

#include <atomic>
#include <map>
#include <memory>

#include "base/guarded.h"

namespace zuno {

namespace {
// Threads that nobody joins emit until the process is gone.
Guarded<std::shared_ptr<const EventSink>>& sink() {
  static auto& only = *new Guarded<std::shared_ptr<const EventSink>>;
  return only;
}

void send(std::string window, std::string_view event, std::string json) {
  if (auto held = sink().copy()) (*held)(std::move(window), std::string(event), std::move(json));
}

// The number of the last event of each series. Held while an event is handed over: the order here is the order in
// which the pages get them.
Guarded<std::map<std::string, uint64_t, std::less<>>> last_sent;

bool send_if_newer(std::string series, std::string_view window, std::string_view event, uint64_t number,
                   std::string json) {
  auto all = last_sent.lock();
  uint64_t& last = (*all)[std::move(series)];
  if (number < last) return false;
  last = number;
  send(std::string(window), event, std::move(json));
  return true;
}
}  // namespace

void emit_event(std::string_view window, std::string_view event, std::string json) {
  if (!window.empty()) send(std::string(window), event, std::move(json));
}

void emit_event_to_all(std::string_view event, std::string json) { send({}, event, std::move(json)); }

uint64_t next_state_number() {
  static std::atomic<uint64_t> last{0};
  return ++last;
}

bool emit_state(std::string_view window, std::string_view event, uint64_t number, std::string json,
                std::string_view series) {
  if (window.empty()) return true;
  return send_if_newer(fmt::format("{} {}", window, series.empty() ? event : series), window, event, number, std::move(json));
}

bool emit_state_to_all(std::string_view event, uint64_t number, std::string json) {
  return send_if_newer(std::string(event), {}, event, number, std::move(json));
}

void set_event_sink(EventSink new_sink) {
  *sink().lock() = new_sink ? std::make_shared<const EventSink>(std::move(new_sink)) : nullptr;
}

}  // namespace zuno
