/*
 * Lays a live copy of what the audience sees over the console's Program tile.
 * place_program_monitor takes window and tile from a finished WindowOrder, lets the one shared
 * mirror copy the channel's picture and puts it above the console. The outcome is kept in an
 * atomic flag, and the console is told when that flag turns.
 */
#include "output/program_monitor.h"

#include <atomic>

#include "base/log.h"
#include "output/output_capture.h"
#include "platform/window_mirror.h"
#include "state/events.h"

namespace zuno {

namespace {
std::atomic<bool> is_marked{false}, is_showing{false};

// Lives as long as the process; null where the display cannot do it.
WindowMirror* mirror() {
  // Initialised once even when threads race, so a display that refuses is logged once and not
  // asked again.
  static WindowMirror* const only = []() -> WindowMirror* {
    auto opened = open_window_mirror("Zuno Program monitor");
    if (opened) return opened->release();
    log_info("zuno::monitor", "Program monitor: {}", opened.error().full());
    return nullptr;
  }();
  return only;
}

void note_showing(bool showing) {
  if (is_showing.exchange(showing) == showing) return;
  log_info("zuno::monitor", "Program monitor: {}", showing ? "on" : "off");
  tell_console_of_monitor();
}
}  // namespace

WindowId program_monitor_window() { return mirror() ? mirror()->window() : 0; }

std::optional<Rect> find_monitor_place(const std::optional<Rect>& tile, const Rect& output) {
  if (is_marked || !tile || tile->w < 32 || tile->h < 18 || tile->x < -29999 || tile->overlaps(output)) return std::nullopt;
  return tile;
}

void place_program_monitor(OutputChannel& channel, const WindowOrder& order) {
  // The channel whose picture the mirror holds. A call for another channel with nothing to show
  // leaves that picture alone: only the holder's own call reaches the branch that hides it.
  static ScreenId shown_screen = no_screen;
  const auto picture = order.monitor.window ? find_output_picture(channel) : std::nullopt;
  const Rect& tile = order.monitor.rect;
  if (picture && mirror()->show(*picture, {tile.w, tile.h})) {
    place_window(order.monitor.window, tile, Placement::AboveOther, order.console);
    shown_screen = channel.window_number;
    note_showing(true);
  } else if (shown_screen == channel.window_number) {
    hide_window(mirror()->window());
    mirror()->rest();
    shown_screen = no_screen;
    note_showing(false);
  }
}

void set_program_tile_marked(bool marked) { is_marked = marked; }

void tell_console_of_monitor() {
  const uint64_t number = next_state_number();
  emit_state("main", "pgm-monitor", number, is_showing ? "true" : "false");
}

}  // namespace zuno
