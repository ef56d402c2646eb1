/*
 * Enters the groups of operator functions, then the command `function_run`, which reads a
 * function's name, input and value and hands a call of it to `call_functions`.
 */
#include "commands/functions.h"

#include "base/strings.h"
#include "state/function_calls.h"

namespace zuno {

void add_operator_functions(App& app) {
  add_program_functions(app);
  add_overlay_functions(app);
  add_console_functions(app);
  add_layout_functions(app);
  add_mixer_functions(app);
  add_recording_functions(app);

  app.commands.add("function_run", Route::Worker, [&app](const CommandArgs& args) -> Result<CommandAnswer> {
    const auto function = TRY(args.get<std::string>("function"));
    const auto input = TRY(args.get<std::string>("input"));
    const auto value = TRY(args.get<std::string>("value"));
    // The texts are captured by copy, so the call doesn't depend on this handler's locals.
    return call_functions(args, [=, &app] { return app.functions.run(trimmed(function), input, value); });
  });
}

}  // namespace zuno
