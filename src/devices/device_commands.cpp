#include "devices/device_commands.h"

#include "base/thread.h"
#include "devices/decklink.h"
#include "devices/network_inputs.h"
#include "devices/network_sources.h"
#include "devices/omt_library.h"
#include "state/app.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto search_time = 2500ms;

Result<CommandAnswer> ndi_sources(App&, const CommandArgs&) { return Json(TRY(list_ndi_sources(search_time))); }
Result<CommandAnswer> omt_sources(App&, const CommandArgs&) { return Json(TRY(list_omt_sources(search_time))); }

// No card is no error: the modes can be chosen all the same.
Result<CommandAnswer> decklink_devices(App&, const CommandArgs&) {
  const auto devices = list_decklink_devices();
  Json::Array modes;
  for (const DecklinkMode& mode : decklink_modes) modes.push_back(Json(std::string(mode.name)));
  return Json(Json::Object{{"devices", Json(devices.value_or(std::vector<std::string>()))},
                           {"error", devices ? Json() : Json(devices.error().full())},
                           {"modes", Json(std::move(modes))}});
}

}  // namespace

void add_device_commands(App& app) {
  const auto add = command_adder(app);
  add("ndi_sources", ndi_sources, Route::Blocking);
  add("omt_sources", omt_sources, Route::Blocking);
  add("decklink_devices", decklink_devices, Route::Blocking);
}

void start_device_inputs() {
  add_network_source_schemes();
  // The first search only begins one: whoever looks for a source later finds them all.
  start_detached("zuno-omt-find", [] {
    if (wait_for_omt(60s)) list_omt_sources(0s);
  });
}

}  // namespace zuno
