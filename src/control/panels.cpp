/*
 * Keeps track of the plugged-in panels by polling. A detached thread lists the HID devices every
 * two seconds and opens those that have a known model and are not open yet; each opened panel then
 * gets one thread that reads its keys and one that writes. The reader takes its panel off the list
 * when reading ends, so that a later scan can open it again. All of them share one guarded record
 * of open and refused panels.
 */
#include "control/panels.h"

#include <algorithm>
#include <thread>

#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "control/device_keys.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno::controllers";

struct RefusedPanel {
  std::string id, name, reason;
};
struct Panels {
  std::vector<std::shared_ptr<Panel>> open;
  std::vector<RefusedPanel> refused;
};
Guarded<Panels>& panels() {
  // Never destroyed, because the detached threads may still use it while the program exits.
  static auto& all = *new Guarded<Panels>;
  return all;
}

std::string name_for_operator(const PanelModel& model) {
  if (model.family == PanelModel::Family::XKeys) return model.name;
  return trf("{} ({} keys)", "{} ({} phím)", model.name, model.keys);
}

void read_panel(App& app, const std::shared_ptr<Panel>& panel) {
  panel->read([&](const std::string& key) {
    if (!tell_device_key(key)) run_device_key(app, panel->device.id, key);
  });
  std::erase(panels().lock()->open, panel);
  log_info(target, "{}", trf("Controller disconnected: {}", "Đã rút thiết bị điều khiển: {}", panel->model.name));
}

void open_panel(App& app, const HidDevice& device, const PanelModel& model) {
  auto connection = open_hid_device(device);
  if (!connection) {
    const std::string reason = connection.error().full();
    {
      auto all = panels().lock();
      // Each scan tries a refused device again. It is logged once, and keeps its first reason
      // until it opens or is unplugged.
      if (std::ranges::find(all->refused, device.id, &RefusedPanel::id) != all->refused.end()) return;
      all->refused.push_back({device.id, name_for_operator(model), reason});
    }
    return log_warn(target, "{}", trf("Controller {} cannot be opened: {}",
                                      "Không mở được thiết bị điều khiển {}: {}", model.name, reason));
  }
  auto panel = std::make_shared<Panel>(device, model, std::move(*connection));
  {
    auto all = panels().lock();
    // Under the same lock as the entry in `open`, so that list_controllers never shows this device
    // as refused and open at once.
    std::erase_if(all->refused, [&](const RefusedPanel& each) { return each.id == device.id; });
    all->open.push_back(panel);
  }
  log_info(target, "{}", trf("Controller connected: {}", "Đã cắm thiết bị điều khiển: {}", model.name));
  start_detached("zuno-hid-read", [&app, panel] { read_panel(app, panel); });
  start_detached("zuno-hid-write", [panel] { panel->write(); });
}

void look_for_panels(App& app) {
  const std::vector<HidDevice> devices = list_hid_devices();
  // Once the refusal of an unplugged device is forgotten, a new failure after it comes back is
  // logged again.
  std::erase_if(panels().lock()->refused, [&](const RefusedPanel& each) {
    return std::ranges::find(devices, each.id, &HidDevice::id) == devices.end();
  });
  for (const HidDevice& device : devices) {
    const auto model = find_panel_model(device);
    const auto is_open = [&](const auto& panel) { return panel->device.id == device.id; };
    // open_panels() returns a copy, so its lock is free again before open_panel takes it.
    if (model && std::ranges::none_of(open_panels(), is_open)) open_panel(app, device, *model);
  }
}

}  // namespace

void add_controller_commands(App& app) {
  add_device_key_commands(app);
  command_adder(app)("controllers_list", [](App&, const CommandArgs&) -> Result<CommandAnswer> {
    Json::Array names;
    for (std::string& name : list_controllers()) names.emplace_back(std::move(name));
    return Json(std::move(names));
  });
}

void start_panels(App& app) {
  start_detached("zuno-hid-scan", [&app] {
    // The first scan comes at once, since the pause stands in the loop's step. After `exiting` is
    // set the thread may sleep out its two seconds, and `app` has to live that long.
    for (; !app.exiting; std::this_thread::sleep_for(2s)) guarded("panels", [&] { look_for_panels(app); });
  });
}

std::vector<std::shared_ptr<Panel>> open_panels() { return panels().lock()->open; }

std::vector<std::string> list_controllers() {
  auto all = panels().lock();
  std::vector<std::string> names;
  for (const auto& panel : all->open) names.push_back(name_for_operator(panel->model));
  for (const RefusedPanel& each : all->refused) names.push_back(fmt::format("{} – {}", each.name, each.reason));
  return names;
}

}  // namespace zuno
