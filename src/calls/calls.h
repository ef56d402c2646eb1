#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "calls/call_rooms.h"
#include "model/call_source.h"

namespace zuno {

struct App;
struct EngineServices;

// Which calls there are, and where guests come to. Any thread may use this.

// The address that guests' links begin with: what ZUNO_CALL_SERVER says, else the program's own server on this computer.
std::string call_server_address();
// Wins over the environment until the program ends.
void set_call_server(std::string address);
inline std::string guest_link(std::string_view room) { return call_server_address() + "/call/" + std::string(room); }

// The address of the page that meets the guest of this source; none when the source is no call. The relay's password is
// not in it.
std::optional<std::string> build_call_config(App& app, std::string_view source, std::string_view name);

// From now on somebody can come: the call's page is opened, and kept until its cue has left the show and is on air
// nowhere. Never waits.
void begin_call(const CallSource& source, std::string_view name);

// In this order: before the mixer, which hears guests; with the engine; and when everything is there, so that the calls of
// the show that was restored begin.
void set_up_calls(App& app);
void add_call_services(EngineServices& services);
void start_calls(App& app);

}  // namespace zuno
