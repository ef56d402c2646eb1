#include <algorithm>

#include "commands/commands.h"
#include "engine/requests.h"
#include "model/settings_file.h"
#include "output/status.h"
#include "state/page_forms.h"

// The console's picture of everything, and the settings that belong to no feature of their own.

namespace zuno {

void add_settings_commands(App& app) {
  app.commands.add("get_state", Route::Worker, [&app](const CommandArgs&) -> Result<CommandAnswer> {
    Json state = build_app_state(app, record_to_json(collect_output_statuses(app)));
    // What a page that has just loaded shows must also hold what the engine sent before.
    app.engine->send(request::Refresh{});
    return state;
  });
  app.commands.add("set_hotkeys", Route::Worker, [&app](const CommandArgs& args) -> Result<CommandAnswer> {
    auto hotkeys = TRY(args.get<Hotkeys>("hotkeys"));
    app.shared->settings.lock()->hotkeys = std::move(hotkeys);
    app.shared->save_settings();
    return Json();
  });
  app.commands.add("reset_hotkeys", Route::Worker, [&app](const CommandArgs&) -> Result<CommandAnswer> {
    app.shared->settings.lock()->hotkeys = default_hotkeys();
    app.shared->save_settings();
    return JsonText{settings_text_for_page(app.shared->settings.copy())};
  });
  app.commands.add("set_recovery", Route::Worker, [&app](const CommandArgs& args) -> Result<CommandAnswer> {
    const auto on = TRY(args.get<bool>("auto"));
    const auto hang_secs = TRY(args.get<uint32_t>("hangSecs"));
    {
      auto settings = app.shared->settings.lock();
      settings->ppt_auto_recover = on;
      settings->ppt_hang_secs = std::clamp(hang_secs, 3u, 120u);
    }
    app.shared->save_settings();
    return Json();
  });
}

}  // namespace zuno
