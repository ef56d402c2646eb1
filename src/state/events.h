#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace zuno {

// Sends an event with its JSON payload to the page in one window ("main", "program-0"), or to every page. Any
// thread may call these; they never wait, never log and never fail towards the caller. One sender's events
// arrive in order. Without that window nothing happens.
void emit_event(std::string_view window, std::string_view event, std::string json);
void emit_event_to_all(std::string_view event, std::string json);

// The same for an event that carries a state. Whoever changes a state sends it afterwards, and two who do so at
// once may overtake each other: what is older than the last one sent is dropped, so that the newest always stands.
// Take the number while you hold the lock that guards the state; before you read it, when it has several.
//
// Events that tell parts of one state are one series and give its name. Then a newer part may have pushed out an
// older one that still matters: false says that this was dropped and must be read and sent anew.
uint64_t next_state_number();
bool emit_state(std::string_view window, std::string_view event, uint64_t number, std::string json,
                std::string_view series = {});
bool emit_state_to_all(std::string_view event, uint64_t number, std::string json);

// The page bridge takes the events from here; an empty window means every page. Tests put a recorder in place.
using EventSink = std::function<void(std::string window, std::string event, std::string json)>;
void set_event_sink(EventSink sink);

}  // namespace zuno
