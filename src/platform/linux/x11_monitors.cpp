#include <fmt/format.h>
#include <xcb/randr.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <string_view>
#include <tuple>
#include <utility>

#include "base/guarded.h"
#include "platform/linux/x11_display.h"
#include "platform/monitors.h"

namespace zuno {

namespace {
struct KnownMonitor {
  MonitorInfo info;  // under the name that we gave it
  std::chrono::system_clock::time_point seen;
};
using KnownMonitors = std::map<std::string, KnownMonitor>;  // by the server's names

// While some are away, the others keep their names: they would get the pictures of those. One that is back can stand where
// another one stood. It gets its name when only that one had its size, and else keeps the server's, which is new.
void name_while_some_are_away(KnownMonitors& known, std::vector<MonitorInfo>& monitors) {
  const auto now = std::chrono::system_clock::now();
  for (const MonitorInfo& monitor : monitors) {
    if (const auto there = known.find(monitor.device); there != known.end()) there->second.seen = now;
  }
  KnownMonitors away = known;
  for (const MonitorInfo& monitor : monitors) away.erase(monitor.device);
  for (MonitorInfo& monitor : monitors) {
    if (!known.contains(monitor.device)) {
      const auto has_size = [&](const auto& each) {
        return each.second.info.rect.w == monitor.rect.w && each.second.info.rect.h == monitor.rect.h;
      };
      if (std::ranges::count_if(away, has_size) != 1) continue;
      const auto itself = std::ranges::find_if(away, has_size);
      known.erase(itself->first);
      known[monitor.device] = itself->second;
      away.erase(itself);
    }
    monitor.device = known[monitor.device].info.device;
  }
}

// On Wayland desktops the X server counts its monitors as they come, so that one comes back under another name after its
// cable was loose. There they are numbered by their places, the primary one first.
void name_by_place(std::vector<MonitorInfo>& monitors) {
  constexpr std::string_view counted = "XWAYLAND";
  if (std::ranges::none_of(monitors, [&](const MonitorInfo& monitor) { return monitor.device.starts_with(counted); })) return;
  static auto& names = *new Guarded<KnownMonitors>;
  auto known = names.lock();
  const auto now = std::chrono::system_clock::now();
  // Those that were left behind elsewhere are forgotten once another one comes.
  if (std::ranges::any_of(monitors, [&](const MonitorInfo& monitor) { return !known->contains(monitor.device); })) {
    std::erase_if(*known, [&](const auto& each) { return now - each.second.seen > std::chrono::minutes(10); });
  }
  if (monitors.size() < known->size()) return name_while_some_are_away(*known, monitors);
  std::vector<MonitorInfo*> order;
  for (MonitorInfo& monitor : monitors) order.push_back(&monitor);
  std::ranges::sort(order, {}, [](const MonitorInfo* monitor) {
    return std::tuple(!monitor->primary, monitor->rect.x, monitor->rect.y);
  });
  known->clear();
  for (size_t i = 0; i < order.size(); ++i) {
    const std::string server_name = std::exchange(order[i]->device, fmt::format("{}{}", counted, i));
    (*known)[server_name] = {*order[i], now};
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
