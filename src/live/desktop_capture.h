#pragma once

#include <string>

#include "network/live_input.h"

namespace zuno {

struct App;

// A monitor, another screen of the show or a window as an input ("desk://..."). What cannot be seen at the moment is said
// in the channel's status, and comes by itself once it is there.
Result<LiveInput> open_desktop_input(App& app, const LiveChannelPtr& channel, const std::string& address);

// The operator has just chosen this address. Where the desktop shows monitors and windows only to whom its user has allowed,
// it asks him now.
void ask_for_desktop_source(const std::string& address);

}  // namespace zuno
