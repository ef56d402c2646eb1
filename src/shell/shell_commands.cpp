/*
 * Puts the commands for language, graphics, logs and leaving the program into the app's command
 * table. Handlers read their arguments with TRY before they change anything, so a missing one
 * comes back as an error and leaves the state as it was. Work that may take long goes by the
 * Blocking route or, in set_gpu, is handed back as a function to be run for the answer.
 */
#include "shell/shell_commands.h"

#include "base/log.h"
#include "base/text.h"
#include "platform/open_folder.h"
#include "shell/gpu.h"
#include "shell/language.h"
#include "shell/lifecycle.h"
#include "state/data_dir.h"
#include "state/events.h"

namespace zuno {

namespace {

using Answer = Result<CommandAnswer>;

// Pages report what they see through the log; as warnings, so that no filter drops them, unless they say otherwise.
Answer ui_log(const CommandArgs& args) {
  const auto message = TRY(args.get<std::string>("msg"));
  // Left out, this counts as false, and the line becomes a warning.
  const bool info = TRY(args.get<std::optional<bool>>("info")).value_or(false);
  log_message(info ? LogLevel::Info : LogLevel::Warn, "zuno", "UI: " + message);
  return Json();
}

// A Program page shows a new image: the console measures with it how long a step takes to reach the screen.
Answer frame_shown(App& app, const CommandArgs& args) {
  const auto key = TRY(args.get<std::string>("key"));
  emit_event("main", "frame-shown", Json(Json::Object{{"key", key}, {"label", args.sender()}}).dump());
  auto frames = app.shown_frames.lock();
  frames->push_back({args.sender(), key, std::chrono::steady_clock::now()});
  // Checked after each addition, so the list keeps the latest 200 images: the 201st pushes out the
  // oldest.
  if (frames->size() > 200) frames->pop_front();
  return Json();
}

Answer set_gpu(App& app, const CommandArgs& args) {
  auto mode = TRY(args.get<std::string>("mode"));
  const auto decode = TRY(args.get<bool>("hwVideoDecode"));
  // Any other word is stored as "auto" instead of being refused, even "High" with a capital
  // letter.
  if (mode != "low" && mode != "software" && mode != "high") mode = "auto";
  {
    // The block ends the lock before the settings are saved; both values change under one lock, so
    // no reader sees a new mode with the old decoding.
    auto settings = app.shared->settings.lock();
    settings->gpu_mode = mode;
    settings->hw_video_decode = decode;
  }
  app.shared->save_settings();
  log_info("zuno", "{}",
           trf("GPU settings saved: mode {}, hardware video decoding {} (applies after restart)",
               "Đã lưu cài đặt GPU: chế độ {}, giải mã video phần cứng {} (áp dụng sau khi khởi động lại)", mode,
               decode ? "on" : "off"));
  // Not built here, because it asks the graphics drivers, for which get_gpu takes the Blocking
  // route.
  return Rest{[&app]() -> Answer { return build_gpu_info(*app.shared); }};
}

// Turns a success without a value into the empty answer that a command needs, and passes an error
// on.
Answer done(Result<> result) {
  if (!result) return std::unexpected(std::move(result.error()));
  return Json();
}

}  // namespace

void add_shell_commands(App& app) {
  CommandTable& commands = app.commands;
  commands.add("ui_log", Route::Worker, ui_log);
  commands.add("frame_shown", Route::Worker, [&app](const CommandArgs& args) { return frame_shown(app, args); });
  commands.add("get_language", Route::Worker,
               [](const CommandArgs&) -> Answer { return Json(language_code(ui_language())); });
  commands.add("open_logs", Route::Blocking, [](const CommandArgs&) -> Answer {
    open_folder(data_subdir("logs"));
    return Json();
  });
  commands.add("set_language", Route::Worker, [&app](const CommandArgs& args) -> Answer {
    const auto code = TRY(args.get<std::string>("lang"));
    // Answers the code that was applied, which need not be the one that was asked for.
    return Json(apply_language(app, code));
  });
  // Asks the graphics drivers, which may look for monitors first.
  commands.add("get_gpu", Route::Blocking, [&app](const CommandArgs&) -> Answer { return build_gpu_info(*app.shared); });
  commands.add("set_gpu", Route::Worker, [&app](const CommandArgs& args) { return set_gpu(app, args); });
  commands.add("quit_app", Route::Worker, [&app](const CommandArgs& args) -> Answer {
    return done(quit_app(app, TRY(args.get<std::optional<bool>>("withoutChanges")).value_or(false)));
  });
  // Blocking, as restart_app itself may wait up to ten seconds for the saves; quit_app does that
  // on its own thread and can stay on a worker.
  commands.add("restart_app", Route::Blocking, [&app](const CommandArgs&) { return done(restart_app(app)); });
}

}  // namespace zuno
