#pragma once

#include "output/channels.h"

namespace zuno {

// Notes, and logs once, whether the monitor named in the channel's settings is among those it knows.
void note_lost_monitor(OutputChannel& channel);
// Notes whether the channel's monitor shows that of the console, too (see OverConsole); true when that has changed.
bool note_console_monitor(OutputChannel& channel, const Rect& console, bool agreed = false);
// Looks at the monitors once a second, until the program exits: when they have changed, every channel notes a lost or
// returned one, lays its windows out and reports. Keeps them on, and the computer awake, while anything is on air or runs.
void start_monitor_watch(App& app);

}  // namespace zuno
