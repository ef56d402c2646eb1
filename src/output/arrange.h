#pragma once

#include <chrono>
#include <functional>

#include "output/channels.h"

namespace zuno {

// Lays all windows of a channel out on its screen, in their order, from its state. It only asks for it: one
// thread does all the placing (placing.h); it reads the state when it gets to it, and does several waiting requests of a
// channel at once. Any thread, never waits.
void arrange_output_windows(OutputChannel& channel);
void arrange_all_outputs(App& app);
// Those that only recordings and streams see, too.
void arrange_every_output(App& app);
// Waits until everything asked for so far stands on the screen; false after `limit`. Not on the UI thread.
bool wait_until_arranged(std::chrono::milliseconds limit = std::chrono::seconds(2));

// What the placing thread does for each channel. Answers when that changes by itself; far away when nothing is due.
using Arrange = std::function<std::chrono::steady_clock::time_point(OutputChannel& channel)>;
void start_arranging(Arrange arrange);

}  // namespace zuno
