#include <xcb/randr.h>

#include <algorithm>

#include "platform/linux/x11_display.h"
#include "platform/monitors.h"

namespace zuno {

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
  return monitors;
}

void keep_monitors_on() {
  auto display = x11::shared_display();
  if (!display) return;
  xcb_force_screen_saver(display->connection(), XCB_SCREEN_SAVER_RESET);
  display->flush();
}

}  // namespace zuno
