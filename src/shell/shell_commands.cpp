#include "shell/shell_commands.h"

#include "base/log.h"
#include "base/text.h"

namespace zuno {

std::string main_window_title() {
  return fmt::format("Zuno " ZUNO_VERSION " - {}", tr("Presentation Control", "Điều khiển trình chiếu"));
}

void add_shell_commands(App& app) {
  // Pages report what they see through the log; a warning always passes its filter.
  app.commands.add("ui_log", Route::UiThread, [](const CommandArgs& args) -> Result<CommandAnswer> {
    log_warn("zuno", "UI: {}", TRY(args.get<std::string>("msg")));
    return Json();
  });
  app.commands.add("get_language", Route::UiThread, [](const CommandArgs&) -> Result<CommandAnswer> {
    return Json(language_code(ui_language()));
  });
}

}  // namespace zuno
