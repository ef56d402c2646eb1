#include "output/placing.h"

#include <algorithm>
#include <array>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "output/arrange.h"
#include "output/geometry.h"
#include "output/output_windows.h"
#include "output/popups.h"
#include "output/program_monitor.h"
#include "output/web_pages.h"
#include "output/window_order.h"
#include "platform/web_window.h"
#include "state/app.h"

namespace zuno {

namespace {
using Clock = std::chrono::steady_clock;

void place(const OutputChannel& channel, const WindowOrder::Place& place, Placement placement, WindowId reference) {
  // A hung slide show must not hold up the other windows: its host is placed by a thread of its own.
  if (place.window == channel.host_window) {
    request_host_placement(place.window, place.rect, placement, reference);
  } else {
    place_window(place.window, place.rect, placement, reference);
  }
}

void place_shown_windows(const OutputChannel& channel, const WindowOrder& order) {
  if (order.anchor) {
    WindowId below = order.anchor;
    for (const auto& each : order.shown) {
      place(channel, each, Placement::AboveOther, below);
      below = each.window;
    }
    return;
  }
  // From the top down: a lower window is never above a higher one, not even for a moment.
  WindowId above = 0;
  for (auto each = order.shown.rbegin(); each != order.shown.rend(); ++each) {
    place(channel, *each, above ? Placement::BelowOther : Placement::Topmost, above);
    above = each->window;
  }
}

// A show that did not answer when it came on Program is put into the host window later.
void take_slide_show(OutputChannel& channel) {
  WindowId window = 0;
  if (auto state = channel.state.lock(); auto* show = std::get_if<RenderNative>(&state->program_render)) {
    window = static_cast<WindowId>(show->window);
  }
  if (!channel.host_window || !window || get_child_window(channel.host_window)) return;
  if (!is_window_responsive(window)) return;  // the next arrangement tries again
  if (auto done = embed_in_host_window(channel.host_window, window); !done) {
    log_error("zuno::output", "{}{}", tr("Attaching the slide show to the output failed: ", "Gắn slide show vào đầu ra lỗi: "),
              done.error().full());
  }
}

// When an arrangement begun at that moment changes by itself; far away when nothing is due.
Clock::time_point next_change(OutputChannel& channel, Clock::time_point begun) {
  auto next = Clock::time_point::max();
  auto state = channel.state.lock();
  auto consider = [&](Clock::time_point moment) {
    if (moment > begun) next = std::min(next, moment);
  };
  if (state->overlay_hide_deadline) consider(*state->overlay_hide_deadline);
  if (state->leaving) consider(state->leaving->until);
  if (std::holds_alternative<RenderNative>(state->program_render)) consider(state->slide_show_from);
  if (state->web.on_air && !state->web.painted) consider(state->web.program().began + longest_page_load);
  return next;
}

// In the size of `seen`, if there is one: a page draws itself anew in another size, some time after its window has it.
void move_out_of_sight(WindowId window, const std::optional<Rect>& seen) {
  const Rect now = get_window_rect(window).value_or(Rect{0, 0, 1280, 720});
  const Rect away{-32000, -32000, seen.value_or(now).w, seen.value_or(now).h};
  if (now.x > -30000 || now.w != away.w || now.h != away.h) place_window(window, away, Placement::MoveOnly);
}

// The mirrored pictures on Program and in Preview. A mirror is drawn at once: nothing has to be waited for after that.
void update_mirrors(OutputChannel& channel) {
  std::string program, preview;
  std::optional<Rect> tile;
  bool is_leaving = false;
  {
    auto state = channel.state.lock();
    program = mirrored_picture(state->program_render);
    preview = channel.active ? mirrored_picture(state->preview_render) : "";
    tile = state->preview_tile;
    is_leaving = state->leaving && state->leaving->window == PictureWindow::Mirror;
  }
  if (preview.empty() || !tile) channel.preview_mirror.rest();
  else channel.preview_mirror.show(preview, {tile->w, tile->h});
  if (program.empty()) {
    if (!is_leaving) channel.program_mirror.rest();
    return;
  }
  const Rect picture = compute_content_rect(channel);
  if (!channel.program_mirror.show(program, {picture.w, picture.h})) return;
  auto state = channel.state.lock();
  if (mirrored_picture(state->program_render) != program || state->mirror_drawn) return;
  state->mirror_drawn = true;
  state->leaving.reset();
}

// Nobody said in time that the next picture has been drawn: the window goes all the same.
void end_overdue_leave(OutputChannel& channel) {
  auto state = channel.state.lock();
  if (state->leaving && state->leaving->until <= Clock::now()) state->leaving.reset();
}

void note_standing(OutputChannel& channel, std::optional<Rect> rect, bool placed) {
  auto state = channel.state.lock();
  if (state->standing && state->standing->rect == rect) return;
  state->standing.reset();
  if (rect && placed) state->standing = Standing{*rect, Clock::now()};
}

void arrange_now(OutputChannel& channel) {
  end_overdue_leave(channel);
  update_web_windows(channel);
  update_mirrors(channel);
  take_slide_show(channel);
  WindowOrder order = find_window_order(channel);
  if (!order.monitor.window) place_program_monitor(channel, order);  // first: the console wants to show a dialog there
  const bool previews_page = order.preview_page.window && order.preview_page.window != channel.preview_mirror.window();
  zoom_web_windows(channel, previews_page ? order.preview_page.rect.w : 0);
  note_standing(channel, order.on_screen, false);
  place_shown_windows(channel, order);
  note_standing(channel, order.on_screen, true);
  if (order.preview_page.window) {
    place_window(order.preview_page.window, order.preview_page.rect, Placement::AboveOther, order.console);
  }
  // Only now, so that what takes their place is there before they go.
  for (const auto& [window, rect] : order.parked) move_out_of_sight(window, order.on_screen ? std::optional(rect) : std::nullopt);
  for (WindowId window : order.hidden) {
    hide_window(window);
    if (window == channel.host_window) move_out_of_sight(window, {});  // a show waits in it, and must not be taken for one on air
  }
  channel.state.lock()->arranged = std::make_shared<const WindowOrder>(order);
  place_program_monitor(channel, order);
  watch_web_page_appear(channel);
}

}  // namespace

void start_placing_windows() {
  start_arranging([](OutputChannel& channel) {
    const auto begun = Clock::now();
    arrange_now(channel);
    return next_change(channel, begun);
  });
}

bool check_window_stacking(OutputChannel& channel) {
  WindowOrder order = find_window_order(channel);
  // The console was minimised, or the compositing manager has ended.
  if (auto arranged = channel.state.lock()->arranged; !arranged || *arranged != order) return false;
  std::vector<WindowId> windows;
  if (order.anchor) windows.push_back(order.anchor);
  for (const auto& each : order.shown) windows.push_back(each.window);

  auto is_rising = [](const std::vector<std::optional<uint32_t>>& places) {
    uint32_t above = UINT32_MAX;
    for (const auto& place : places) {
      if (place && *place >= above) return false;
      if (place) above = *place;
    }
    return true;
  };
  if (!is_rising(list_top_windows(windows))) return false;
  return std::ranges::all_of(std::array{order.preview_page.window, order.monitor.window}, [&](WindowId in_tile) {
    return !in_tile || is_rising(list_top_windows({order.console, in_tile}));
  });
}

// GNOME may miss what a window draws while it gets its place, and shows a part of the picture until it draws again.
static void repaint_shown_windows(App& app) {
  for (const ChannelPtr& channel : list_channels(app)) {
    auto arranged = channel->state.lock()->arranged;
    if (!arranged) continue;
    for (const auto& each : arranged->shown) repaint_window(each.window);
    repaint_window(arranged->monitor.window);
  }
}

void zorder_guard_loop(App& app) {
  bool compositing = has_compositing_manager(), settled = true;
  while (!app.exiting) {
    // One change rarely comes alone, and what we place ourselves is seen here, too.
    if (wait_for_window_change(std::chrono::seconds(1))) {
      settled = false;
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    } else if (!std::exchange(settled, true)) {
      repaint_shown_windows(app);
    }
    if (bool now = has_compositing_manager(); std::exchange(compositing, now) != now) {
      log_message(now ? LogLevel::Info : LogLevel::Error, "zuno::output",
                  now ? tr("A compositing manager runs: overlays can be shown", "Đã có trình tổng hợp màn hình: hiện được lớp phủ")
                      : tr("The compositing manager has ended: overlays are hidden until it runs again",
                           "Trình tổng hợp màn hình đã dừng: lớp phủ bị ẩn cho đến khi nó chạy lại"));
    }
    bool disturbed = false;
    for (const ChannelPtr& channel : list_channels(app)) {
      if (app.exiting || (check_window_stacking(*channel) && !is_under_popup(*channel))) continue;
      disturbed = true;
      if (std::getenv("ZUNO_ZLOG")) log_info("zuno", "z-order guard: relayout {}", window_label("program", *channel));
      arrange_output_windows(*channel);
    }
    // Another program may insist on its place: don't fight at full speed.
    if (disturbed) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
}

}  // namespace zuno
