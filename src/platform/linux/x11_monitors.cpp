#include <fmt/format.h>
#include <xcb/randr.h>

#include <algorithm>
#include <map>
#include <string_view>
#include <tuple>
#include <utility>

#include "base/guarded.h"
#include "platform/linux/x11_display.h"
#include "platform/monitors.h"

namespace zuno {

// On Wayland desktops the X server counts its monitors as they come, so that one comes back under another name after its
// cable was loose. There they are numbered by their places, the primary one first. While one is away, the others keep their
// names: they would get its picture.
static void name_by_place(std::vector<MonitorInfo>& monitors) {
  constexpr std::string_view counted = "XWAYLAND";
  if (std::ranges::none_of(monitors, [&](const MonitorInfo& monitor) { return monitor.device.starts_with(counted); })) return;
  static auto& names = *new Guarded<std::map<std::string, std::string>>;  // by the server's
  auto known = names.lock();
  const bool one_is_away = monitors.size() < known->size() && std::ranges::all_of(monitors, [&](const MonitorInfo& monitor) {
    return known->contains(monitor.device);
  });
  if (one_is_away) {
    for (MonitorInfo& monitor : monitors) monitor.device = known->at(monitor.device);
    return;
  }
  std::vector<MonitorInfo*> order;
  for (MonitorInfo& monitor : monitors) order.push_back(&monitor);
  std::ranges::sort(order, {}, [](const MonitorInfo* monitor) {
    return std::tuple(!monitor->primary, monitor->rect.x, monitor->rect.y);
  });
  known->clear();
  for (size_t i = 0; i < order.size(); ++i) {
    const std::string name = fmt::format("{}{}", counted, i);
    (*known)[std::exchange(order[i]->device, name)] = name;
  }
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

}  // namespace zuno
