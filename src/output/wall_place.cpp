/*
 * Works out the rectangle in which a multiview wall is to stand, from its settings, the monitors
 * present, its present place and the monitors that carry screens of the show. It calculates and
 * moves nothing. Window mode gives a place that can be reached with the mouse, or keeps one far
 * out of sight; fullscreen gives a monitor or a region of it, without a frame. Any other mode ends
 * in the parked place, as does a monitor that cannot be found.
 */
#include "output/wall_place.h"

#include <algorithm>

namespace zuno {

namespace {

// The right and bottom edges do not count, so a point on the seam of two adjoining monitors
// belongs to one of them.
bool contains(const Rect& rect, int32_t x, int32_t y) {
  return x >= rect.x && x < rect.x + rect.w && y >= rect.y && y < rect.y + rect.h;
}

// So that the window's title bar and the console behind it stay in reach on a small monitor, too.
Size fit_beside_console(Size size, const Rect& room) {
  constexpr int32_t title_bar = 40;
  if (size.w <= room.w && size.h + title_bar <= room.h) return size;
  // A window of 1280x720 in a room of 1280x720 fails for the title bar: the ratio is 1, so it
  // becomes 768x432.
  const double scale = 0.6 * std::min(double(room.w) / size.w, double(room.h) / size.h);
  return {static_cast<int32_t>(size.w * scale), static_cast<int32_t>(size.h * scale)};
}

WallPlace place_as_window(const MultiviewCfg& settings, const std::vector<MonitorInfo>& monitors) {
  const auto primary = std::ranges::find_if(monitors, &MonitorInfo::primary);
  const Rect room = primary != monitors.end() ? primary->rect : Rect{0, 0, 1920, 1080};
  constexpr uint32_t most = 16384;
  Size size{1280, 720};
  if (settings.win_w >= 320 && settings.win_h >= 180) {
    // The cap comes before the cast, so that a huge unsigned number cannot turn negative.
    size = {static_cast<int32_t>(std::min(settings.win_w, most)), static_cast<int32_t>(std::min(settings.win_h, most))};
  }
  // One that lay on a monitor that is gone would be out of reach.
  const auto in_reach = [&](const MonitorInfo& monitor) {
    // Tests a strip of the top edge, where one can grab the window, not the whole of it: with
    // win_x at -100 the strip runs from -60 to 20 and still touches a monitor that begins at 0.
    return monitor.rect.overlaps({settings.win_x + 40, settings.win_y, 80, 40});
  };
  const bool out_of_sight = settings.win_x < -9999 || settings.win_y < -9999;
  if (settings.win_w >= 320 && (out_of_sight || std::ranges::any_of(monitors, in_reach))) {
    // A window manager would pull it back until a corner shows.
    return {{settings.win_x, settings.win_y, size.w, size.h}, !out_of_sight};
  }
  size = fit_beside_console(size, room);
  return {{room.x + (room.w - size.w) / 2, room.y + (room.h - size.h) / 2, size.w, size.h}, true};
}

Rect region_of(const MultiviewCfg& settings, const Rect& monitor) {
  if (!settings.region || settings.rw < 16 || settings.rh < 16) return monitor;
  const auto part = [](int32_t from, uint32_t length, int32_t whole) {
    // Begins at least 16 pixels before the far edge: on a width of 1920, a start of 3000 becomes
    // 1904 and the length is cut to 16.
    const int32_t begin = std::clamp(from, 0, std::max(whole - 16, 0));
    return std::pair(begin, std::max(static_cast<int32_t>(std::min<uint32_t>(length, whole - begin)), 16));
  };
  const auto [x, w] = part(settings.rx, settings.rw, monitor.w);
  const auto [y, h] = part(settings.ry, settings.rh, monitor.h);
  return {monitor.x + x, monitor.y + y, w, h};
}

}  // namespace

WallPlace find_wall_place(const MultiviewCfg& settings, const std::vector<MonitorInfo>& monitors,
                          std::optional<Rect> standing, const std::vector<std::string>& screens) {
  if (settings.mode == "window") return place_as_window(settings, monitors);
  if (settings.mode != "fullscreen") return parked_wall;
  const auto first = [&](auto fits) { return std::ranges::find_if(monitors, fits); };
  auto chosen = monitors.end();
  if (!settings.monitor.empty()) {
    // A monitor chosen by name has no substitute: when it is missing, the wall is parked and does
    // not jump to another one.
    chosen = first([&](const MonitorInfo& monitor) { return monitor.device == settings.monitor; });
  } else {
    if (standing) {
      // The centre decides, so a wall that already fills a monitor stays on it when the others
      // change.
      const int32_t x = standing->x + standing->w / 2, y = standing->y + standing->h / 2;
      chosen = first([&](const MonitorInfo& monitor) { return contains(monitor.rect, x, y); });
    }
    if (chosen == monitors.end()) {
      chosen = first([&](const MonitorInfo& monitor) {
        return !monitor.primary && std::ranges::find(screens, monitor.device) == screens.end();
      });
    }
    // The last resort is the primary monitor, even if a screen of the show is there.
    if (chosen == monitors.end()) chosen = first([](const MonitorInfo& monitor) { return monitor.primary; });
  }
  if (chosen == monitors.end()) return parked_wall;
  return {region_of(settings, chosen->rect)};
}

}  // namespace zuno
