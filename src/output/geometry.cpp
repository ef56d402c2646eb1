#include "output/geometry.h"

#include <algorithm>
#include <cmath>

namespace zuno {

namespace {
constexpr Rect parked{-32000, -32000, 1280, 720};
constexpr int32_t beside_desktop = -24000;  // windows there go on drawing, also on Wayland desktops

bool is_usable(const std::optional<Rect>& tile) { return tile && tile->w >= 64 && tile->h >= 36; }

// Half away from zero; what does not fit becomes the nearest value that does, and not-a-number 0.
int32_t to_pixels(double value) {
  if (std::isnan(value)) return 0;
  return static_cast<int32_t>(std::clamp(std::round(value), double{INT32_MIN}, double{INT32_MAX}));
}

std::optional<double> ratio_of(Aspect aspect) {
  switch (aspect) {
    case Aspect::R16x9: return 16.0 / 9;
    case Aspect::R4x3: return 4.0 / 3;
    case Aspect::R9x16: return 9.0 / 16;
    case Aspect::Full: break;
  }
  return std::nullopt;
}

Size fit_size(Size area, Aspect aspect) {
  auto ratio = ratio_of(aspect);
  if (!ratio) return area;
  double w = area.w, h = area.h;
  if (w / h > *ratio) return {to_pixels(*ratio * h), area.h};
  return {area.w, to_pixels(w / *ratio)};
}

// The monitor or the window that the settings name; none in the console's tile, or without that monitor.
std::optional<Rect> place_on_desktop(const ChannelState& state) {
  const OutputSettings& settings = state.settings;
  if (belongs_in_tile(state)) return std::nullopt;
  if (!settings.monitor.empty()) return chosen_monitor(state);
  return Rect{settings.window_x, settings.window_y, std::max(settings.window_w, 160), std::max(settings.window_h, 90)};
}
}  // namespace

bool belongs_in_tile(const ChannelState& state) {
  const OutputSettings& settings = state.settings;
  if (!settings.monitor.empty()) return state.over_console == OverConsole::Held;
  return settings.window_w <= 0 || settings.window_h <= 0;
}

std::optional<Rect> chosen_monitor(const ChannelState& state) {
  const auto monitor = std::ranges::find(state.monitors, state.settings.monitor, &MonitorInfo::device);
  return monitor == state.monitors.end() ? std::nullopt : std::optional(monitor->rect);
}

OutputRect compute_output_rect(const OutputChannel& channel, const ChannelState& state) {
  if (const auto place = place_on_desktop(state)) {
    if (state.shows_wall) return {{beside_desktop, beside_desktop, place->w, place->h}, true, true};
    return {*place};
  }
  if (state.full_size.users > 0) {
    const Size& size = state.full_size.size;
    return {{beside_desktop, beside_desktop, std::max(size.w, 320), std::max(size.h, 180)}, true, true};
  }
  if (!belongs_in_tile(state)) return {parked, false};
  if (!channel.active) {
    if (!is_usable(state.program_tile)) return {parked};
    return {{parked.x, parked.y, state.program_tile->w, state.program_tile->h}};
  }
  if (is_usable(state.program_tile)) return {*state.program_tile};
  // The console has not said yet where its Program tile is: a small picture in the lower right corner.
  auto primary = std::ranges::find(state.monitors, true, &MonitorInfo::primary);
  Rect screen = primary != state.monitors.end() ? primary->rect : Rect{0, 0, 1920, 1080};
  int32_t w = screen.w / 4, h = w * 9 / 16;
  return {{screen.x - 16 + screen.w - w, screen.y + screen.h - 64 - h, w, h}};
}

Rect fit_aspect(Rect area, Aspect aspect) {
  Size size = fit_size({area.w, area.h}, aspect);
  return {area.x + (area.w - size.w) / 2, area.y + (area.h - size.h) / 2, size.w, size.h};
}

Size compute_output_size(OutputChannel& channel) {
  auto state = channel.state.lock();
  const OutputSettings& settings = state->settings;
  if (belongs_in_tile(*state)) {
    switch (settings.aspect) {
      case Aspect::R4x3: return {1440, 1080};
      case Aspect::R9x16: return {608, 1080};
      case Aspect::R16x9:
      case Aspect::Full: return {1920, 1080};
    }
  }
  Rect rect = compute_output_rect(channel, *state).rect;
  Size size = fit_size({rect.w, rect.h}, settings.aspect);
  return {std::max(size.w, 320), std::max(size.h, 180)};
}

Rect compute_content_rect(OutputChannel& channel) {
  auto state = channel.state.lock();
  return fit_aspect(compute_output_rect(channel, *state).rect, state->settings.aspect);
}

Rect get_output_rect(OutputChannel& channel) {
  auto state = channel.state.lock();
  return compute_output_rect(channel, *state).rect;
}

std::optional<Rect> get_output_monitor_rect(OutputChannel& channel) { return place_on_desktop(*channel.state.lock()); }

}  // namespace zuno
