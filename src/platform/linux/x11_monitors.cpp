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

namespace {
using KnownMonitors = std::map<std::string, MonitorInfo>;  // by the server's names

// While some are away, the others keep their names: they would get the pictures of those. One that is back can stand where
// another one stood. It gets its name when only that one had its size, and else keeps the server's, which is new.
void name_while_some_are_away(KnownMonitors& known, std::vector<MonitorInfo>& monitors) {
  KnownMonitors away = known;
  for (const MonitorInfo& monitor : monitors) away.erase(monitor.device);
  for (MonitorInfo& monitor : monitors) {
    if (!known.contains(monitor.device)) {
      const auto has_size = [&](const auto& each) {
        return each.second.rect.w == monitor.rect.w && each.second.rect.h == monitor.rect.h;
      };
      if (std::ranges::count_if(away, has_size) != 1) continue;
      const auto itself = std::ranges::find_if(away, has_size);
      known.erase(itself->first);
      known[monitor.device] = itself->second;
      away.erase(itself);
    }
    monitor.device = known[monitor.device].device;
  }
}

// On Wayland desktops the X server counts its monitors as they come, so that one comes back under another name after its
// cable was loose. There they are numbered by their places, the primary one first.
void name_by_place(std::vector<MonitorInfo>& monitors) {
  constexpr std::string_view counted = "XWAYLAND";
  if (std::ranges::none_of(monitors, [&](const MonitorInfo& monitor) { return monitor.device.starts_with(counted); })) return;
  static auto& names = *new Guarded<KnownMonitors>;
  auto known = names.lock();
  if (monitors.size() < known->size()) return name_while_some_are_away(*known, monitors);
  std::vector<MonitorInfo*> order;
  for (MonitorInfo& monitor : monitors) order.push_back(&monitor);
  std::ranges::sort(order, {}, [](const MonitorInfo* monitor) {
    return std::tuple(!monitor->primary, monitor->rect.x, monitor->rect.y);
  });
  known->clear();
  for (size_t i = 0; i < order.size(); ++i) {
    const std::string server_name = std::exchange(order[i]->device, fmt::format("{}{}", counted, i));
    (*known)[server_name] = *order[i];
  }
}
}  // namespace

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
