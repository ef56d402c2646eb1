#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace zuno {

// Sends an event with its JSON payload to the page in one window ("main", "program-0"), or to every page. Any
// thread may call these; they never wait, never log and never fail towards the caller. One sender's events
// arrive in order. Without that window nothing happens.
void emit_event(std::string_view window, std::string_view event, std::string json);
void emit_event_to_all(std::string_view event, std::string json);

// The page bridge takes the events from here; an empty window means every page. Tests put a recorder in place.
using EventSink = std::function<void(std::string window, std::string event, std::string json)>;
void set_event_sink(EventSink sink);

}  // namespace zuno
