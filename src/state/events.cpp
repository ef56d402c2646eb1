#include "state/events.h"

#include <memory>

#include "base/guarded.h"

namespace zuno {

namespace {
Guarded<std::shared_ptr<const EventSink>> sink;

void send(std::string window, std::string_view event, std::string json) {
  if (auto held = sink.copy()) (*held)(std::move(window), std::string(event), std::move(json));
}
}  // namespace

void emit_event(std::string_view window, std::string_view event, std::string json) {
  if (!window.empty()) send(std::string(window), event, std::move(json));
}

void emit_event_to_all(std::string_view event, std::string json) { send({}, event, std::move(json)); }

void set_event_sink(EventSink new_sink) {
  *sink.lock() = new_sink ? std::make_shared<const EventSink>(std::move(new_sink)) : nullptr;
}

}  // namespace zuno
