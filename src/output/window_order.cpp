/*
 * Works out from a channel's state which of its windows are seen and how they stack, which are
 * parked or hidden, and what lies over the console's tiles. find_window_order collects the window
 * handles first, then reads the state under one hold of the channel's lock, and sorts the
 * remaining windows after releasing it. The helpers that decide about the console and the overlay
 * take that same lock themselves, so they are called before it is held.
 */
#include "output/window_order.h"

#include <algorithm>

#include "output/geometry.h"
#include "output/output_windows.h"
#include "output/program_monitor.h"
#include "output/web_pages.h"
#include "platform/web_window.h"

namespace zuno {

static std::function<bool(const OutputChannel&)>& ink_test() {
  static std::function<bool(const OutputChannel&)> test;
  return test;
}

// WebA stands for the first of the pair's windows, WebB for the second. With swapped false,
// Program gets WebA and Preview WebB; with swapped true it is the other way round.
static PictureWindow web_picture_window(const WebPair& web, bool preview) {
  return preview == web.swapped ? PictureWindow::WebA : PictureWindow::WebB;
}

WindowOrder find_window_order(OutputChannel& channel) {
  // What may wait for a lock of its own comes before the channel's.
  const WindowId program = channel_window_handle(channel, "program"), curtain = channel_window_handle(channel, "curtain"),
                 overlay = channel_window_handle(channel, "overlay"), web_a = channel_window_handle(channel, "canva"),
                 web_b = channel_window_handle(channel, "canvapvw");
  // The host window alone is not enough: a slide show counts as present only when the host has a
  // child window.
  const bool has_slide_show = channel.host_window && get_child_window(channel.host_window);
  // Without a compositing manager the overlay's transparency is black: better no overlay than no picture.
  const bool overlay_needed = is_overlay_window_needed(channel) && has_compositing_manager();
  WindowOrder order;
  order.console = native_window("main");
  order.anchor = console_window_for(channel);
  const bool console_shown = is_window_shown(order.console);

  const auto now = std::chrono::steady_clock::now();
  auto state = channel.state.lock();
  const OutputRect output = compute_output_rect(channel, *state);
  const Rect picture = fit_aspect(output.rect, state->settings.aspect);
  auto handle = [&](PictureWindow window) {
    switch (window) {
      case PictureWindow::SlideShow: return channel.host_window;
      case PictureWindow::WebA: return web_a;
      case PictureWindow::WebB: return web_b;
      case PictureWindow::Mirror: return channel.program_mirror.window();
      case PictureWindow::Page: break;
    }
    return WindowId{0};
  };
  const PictureWindow program_web = web_picture_window(state->web, false);
  // A picture in the console's Program tile goes when the console is minimised or on another workspace.
  const bool in_console = order.anchor && belongs_in_tile(*state);
  // An output that is aside has a place whatever the console does. Otherwise it must be placed and
  // its state not lost, and if it lies in the console's tile, a hidden console takes the place
  // away.
  const bool has_place = output.aside || (output.placed && !state->lost && (console_shown || !in_console));
  const bool on_screen = has_place && !channel.released;

  // Drops a window of 0, so callers may pass one that does not exist, and the later searches of
  // the list never find 0.
  auto show = [&](WindowId window, Rect rect) {
    if (window) order.shown.push_back({window, rect});
  };
  // Until it may be seen, the window draws below the Program page.
  auto show_picture = [&](WindowId window, bool may_be_seen) {
    // The list runs from the bottom up, so a picture added before the Program page is covered by
    // it. It still counts as shown, which keeps it from being hidden below.
    if (!may_be_seen) show(window, picture);
    show(program, output.rect);
    if (may_be_seen) show(window, picture);
  };
  if (on_screen) {
    order.on_screen = output.rect;
    if (std::holds_alternative<RenderNative>(state->program_render)) {
      // The start time is compared with the clock, so the answer can change although the state has
      // not.
      show_picture(has_slide_show ? channel.host_window : 0, state->slide_show_from <= now);
    } else if (!mirrored_picture(state->program_render).empty()) {
      show_picture(channel.program_mirror.window(), state->mirror_drawn);
    } else if (state->web.on_air) {
      show_picture(handle(program_web), state->web.program().ready() && state->web.painted);
    } else {
      show(program, output.rect);
    }
    // Added after the new picture, the leaving one covers it, but stays beneath the overlay and
    // the curtain.
    if (state->leaving) show(handle(state->leaving->window), picture);
    if (overlay_needed) show(overlay, picture);
    if (state->curtain_up) show(curtain, output.rect);
  }

  const std::string mirrored = mirrored_picture(state->preview_render);
  const bool previews_mirror = !mirrored.empty();
  const WindowId preview_window =
      previews_mirror ? channel.preview_mirror.window() : handle(web_picture_window(state->web, true));
  const bool has_preview = previews_mirror ? channel.preview_mirror.has_shown(mirrored) : has_preview_page(*state);
  const Rect tile = state->preview_tile.value_or(Rect{-32000, -32000, 0, 0});
  if (preview_window && console_shown && channel.active && has_preview && tile.x >= -29999 &&
      tile.w >= 64 && tile.h >= 36) {
    order.preview_page = {preview_window, tile};
  }
  // The output itself may lie in the tile, and when nothing is on Program the console says so there.
  const auto monitor_place = on_screen && console_shown && channel.active && state->program_cue
                                 ? find_monitor_place(state->program_tile, output.rect) : std::nullopt;
  // The monitor's place needs the state and is found above; its window is asked for only once the
  // lock is free.
  state.release();
  if (monitor_place) order.monitor = {program_monitor_window(), *monitor_place};

  auto is_shown = [&](WindowId window) {
    return std::ranges::find(order.shown, window, &WindowOrder::Place::window) != order.shown.end();
  };
  // A window can have only one place, and the one on air wins over the Preview tile.
  if (is_shown(order.preview_page.window)) order.preview_page = {};  // it is still leaving the air
  const auto park = [&](WindowId window, Rect place) {
    if (window && !is_shown(window)) order.parked.push_back({window, place});
  };
  park(program, output.rect);
  park(curtain, output.rect);
  park(overlay, picture);
  // Whatever is neither on air nor over the Preview tile is hidden, such as the web window without
  // a role to play at present.
  for (WindowId window : {web_a, web_b, channel.host_window, channel.program_mirror.window(), channel.preview_mirror.window()}) {
    if (window && !is_shown(window) && window != order.preview_page.window) order.hidden.push_back(window);
  }
  return order;
}

WindowId console_window_for(OutputChannel& channel) {
  if (channel.detached || channel.is_virtual) return 0;
  auto state = channel.state.lock();
  if (!state->settings.monitor.empty() && !belongs_in_tile(*state)) return 0;
  state.release();
  return native_window("main");
}

// The inner block ends the lock before the ink test is called, as that is a function from
// elsewhere. A hide deadline still ahead keeps the window although no slot is filled.
bool is_overlay_window_needed(OutputChannel& channel) {
  {
    auto state = channel.state.lock();
    auto is_filled = [](const std::optional<OverlayItem>& slot) { return slot.has_value(); };
    if (std::ranges::any_of(state->program_overlays, is_filled)) return true;
    if (state->overlay_hide_deadline && *state->overlay_hide_deadline > std::chrono::steady_clock::now()) return true;
  }
  return !channel.is_virtual && ink_test() && ink_test()(channel);
}

void set_ink_test(std::function<bool(const OutputChannel&)> is_ink_active) { ink_test() = std::move(is_ink_active); }

}  // namespace zuno
