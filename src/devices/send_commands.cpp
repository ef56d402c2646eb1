/*
 * Adds the console commands that change what is sent: the size of the sent pictures, the sending
 * of inputs, a sync on demand and the NDI button. The first two write the settings under their
 * lock, save them and then ask for a sync, since only a sync brings changed settings to running
 * sends.
 */
#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "devices/screen_sends.h"
#include "state/app.h"

namespace zuno {
namespace {

// An even number within these limits: the pictures' colours have half the size.
uint32_t even(uint32_t wanted, uint32_t least, uint32_t most) { return std::clamp(wanted, least, most) & ~1u; }

// Answers before the sends have changed, as the sync runs on another thread. Figures out of range
// are no error: 5000x100 at 5 fps is stored as 3840x180 at 10 fps.
Result<CommandAnswer> set_output_size(App& app, const CommandArgs& args) {
  // All three arguments are read before the settings are touched, so a missing one changes
  // nothing.
  const auto width = TRY(args.get<uint32_t>("width"));
  const auto height = TRY(args.get<uint32_t>("height"));
  const auto fps = TRY(args.get<uint32_t>("fps"));
  {
    auto settings = app.shared->settings.lock();
    CastConfig& cast = settings->cast;
    cast.fps = std::clamp(fps, 10u, 60u);
    cast.out_width = cast.ndi_width = even(width, 320, 3840);
    cast.out_height = cast.ndi_height = even(height, 180, 2160);
  }
  app.shared->save_settings();
  log_message(LogLevel::Info, "zuno::out_cast",
              trf("Output size {}x{} @ {} fps", "Kích thước output {}x{} @ {} fps", width, height, fps));
  request_output_sync();
  return Json();
}

Result<CommandAnswer> set_ndi_inputs(App& app, const CommandArgs& args) {
  const auto on = TRY(args.get<bool>("on"));
  app.shared->settings.lock()->cast.ndi_inputs = on;
  app.shared->save_settings();
  // The lambda outlives this call, so it holds its own copy of `on`, while `app` must live until
  // it has run.
  return Rest{[&app, on]() -> Result<CommandAnswer> {
    sync_output_sends(app);
    return Json(on);
  }};
}

}  // namespace

void add_send_commands(App& app) {
  const auto add = command_adder(app);
  add("set_output_size", set_output_size);
  add("ndi_inputs_set", set_ndi_inputs);
  add("outputs_sync", [](App& app, const CommandArgs&) -> Result<CommandAnswer> {
    sync_output_sends(app);
    return Json();
  }, Route::Blocking);
  add("cast_ndi", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const bool on = TRY(args.get<bool>("on"));
    return Rest{[&app, on]() -> Result<CommandAnswer> { return TRY(run_cast_ndi(app, on)); }, "ndi"};
  });
}

}  // namespace zuno
