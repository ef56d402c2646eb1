#pragma once

#include "output/window_order.h"

namespace zuno {

// A window of our own over the console's Program tile shows what the audience sees, at the same moment. Without it the
// console fetches pictures for the tile; it is told by the event "pgm-monitor".

// 0 where the display cannot do it. Made when it is first asked for; any thread.
WindowId program_monitor_window();
// Where it belongs when the output lies at `output`; nowhere while the console draws something of its own over the tile.
std::optional<Rect> find_monitor_place(const std::optional<Rect>& tile, const Rect& output);
// Brings it in line with how the channel's windows were laid out. Only the thread that places windows calls this.
void place_program_monitor(OutputChannel& channel, const WindowOrder& order);

void set_program_tile_marked(bool marked);
// Says once more whether the window is there: a console that has just loaded does not know.
void tell_console_of_monitor();

}  // namespace zuno
