#include "remote/functions.h"

#include "base/strings.h"

namespace zuno {

void add_remote_functions(App& app) {
  add_program_functions(app);
  add_overlay_functions(app);
  add_console_functions(app);
  add_layout_functions(app);
  add_mixer_functions(app);
  add_recording_functions(app);

  // It may wait for the engine or a recorder, but a script's calls keep their order.
  app.commands.add("function_run", Route::Worker, [&app](const CommandArgs& args) -> Result<CommandAnswer> {
    const auto function = TRY(args.get<std::string>("function"));
    const auto input = TRY(args.get<std::string>("input"));
    const auto value = TRY(args.get<std::string>("value"));
    return Rest{[=, &app]() -> Result<CommandAnswer> {
                  TRY(app.functions.run(trimmed(function), input, value));
                  return Json();
                },
                "functions " + args.sender()};
  });
}

}  // namespace zuno
