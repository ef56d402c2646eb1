#include <fmt/format.h>
#include <xcb/randr.h>

#include <algorithm>
#include <string_view>
#include <tuple>

#include "platform/linux/x11_display.h"
#include "platform/monitors.h"

namespace zuno {

// On Wayland desktops the X server counts its monitors as they come, so that one comes back under another name after its
// cable was loose. There they are numbered by their places, the primary one first.
static void name_by_place(std::vector<MonitorInfo>& monitors) {
  constexpr std::string_view counted = "XWAYLAND";
  if (std::ranges::none_of(monitors, [&](const MonitorInfo& monitor) { return monitor.device.starts_with(counted); })) return;
  std::vector<MonitorInfo*> order;
  for (MonitorInfo& monitor : monitors) order.push_back(&monitor);
  std::ranges::sort(order, {}, [](const MonitorInfo* monitor) {
    return std::tuple(!monitor->primary, monitor->rect.x, monitor->rect.y);
  });
  for (size_t i = 0; i < order.size(); ++i) order[i]->device = fmt::format("{}{}", counted, i);
}

std::vector<MonitorInfo> list_monitors() {
  auto display = x11::shared_display();
  if (!display) return {};
  auto answer = x11::reply(*display, xcb_randr_get_monitors_reply,
                           xcb_randr_get_monitors(display->connection(), display->root(), 1));
  if (!answer) return {};

  std::vector<MonitorInfo> monitors;
  std::vector<xcb_get_atom_name_cookie_t> names;
  for (auto each = xcb_randr_get_monitors_monitors_iterator(answer.get()); each.rem; xcb_randr_monitor_info_next(&each)) {
    const xcb_randr_monitor_info_t& monitor = *each.data;
    names.push_back(xcb_get_atom_name(display->connection(), monitor.name));
    monitors.push_back({"", {monitor.x, monitor.y, monitor.width, monitor.height}, monitor.primary != 0});
  }
  for (size_t i = 0; i < names.size(); ++i) {
    auto name = x11::reply(*display, xcb_get_atom_name_reply, names[i]);
    if (name) monitors[i].device.assign(xcb_get_atom_name_name(name.get()), name->name_len);
  }
  // A server may name no primary monitor: the first one then counts as it.
  if (!monitors.empty() && std::ranges::none_of(monitors, &MonitorInfo::primary)) monitors.front().primary = true;
  name_by_place(monitors);
  return monitors;
}

void keep_monitors_on() {
  auto display = x11::shared_display();
  if (!display) return;
  xcb_force_screen_saver(display->connection(), XCB_SCREEN_SAVER_RESET);
  display->flush();
}

}  // namespace zuno
