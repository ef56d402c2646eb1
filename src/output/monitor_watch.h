#pragma once

#include <string_view>

#include "output/channels.h"

namespace zuno {

// Compares the monitors with those the channel last saw; on a change it notes a lost or returned one, lays the
// windows out and reports.
void check_output_monitors(OutputChannel& channel);
// Notes, and logs once, whether the monitor named in the channel's settings is among those it knows.
void note_lost_monitor(OutputChannel& channel);
// Watches the monitors once a second for every channel of the list, until the program exits.
void start_monitor_watch(App& app);

// ZUNO_NO_BG switches background tasks off: "all", "1", or their names separated by commas.
bool is_background_task_disabled(std::string_view name);

}  // namespace zuno
