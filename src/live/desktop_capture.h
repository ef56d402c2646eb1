#pragma once

#include <string>

#include "network/live_input.h"

namespace zuno {

struct App;

// A monitor, another screen of the show or a window as an input ("desk://..."). What cannot be seen at the moment is said
// in the channel's status, and comes by itself once it is there.
Result<LiveInput> open_desktop_input(App& app, const LiveChannelPtr& channel, const std::string& address);

// The operator has just chosen this address, or wants to know what is wrong with his inputs. Where the desktop shows monitors
// and windows only to whom its user has allowed, it asks him now; for a checked input only when it can't be had.
enum class Choice { New, Checked };
void ask_for_desktop_source(const std::string& address, Choice choice = Choice::New);

}  // namespace zuno
