#include "state/events.h"

#include <memory>
#include <mutex>

namespace zuno {

namespace {
std::mutex sink_lock;
std::shared_ptr<const EventSink> sink;

void send(std::string window, std::string_view event, std::string json) {
  std::shared_ptr<const EventSink> held;
  {
    std::lock_guard guard(sink_lock);
    held = sink;
  }
  if (held) (*held)(std::move(window), std::string(event), std::move(json));
}
}  // namespace

void emit_event(std::string_view window, std::string_view event, std::string json) {
  if (!window.empty()) send(std::string(window), event, std::move(json));
}

void emit_event_to_all(std::string_view event, std::string json) { send({}, event, std::move(json)); }

void set_event_sink(EventSink new_sink) {
  auto held = new_sink ? std::make_shared<const EventSink>(std::move(new_sink)) : nullptr;
  std::lock_guard guard(sink_lock);
  sink = std::move(held);
}

}  // namespace zuno
