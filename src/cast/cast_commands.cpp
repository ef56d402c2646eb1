/*
 * Carries out the operator's cast commands: storing settings, trying an encoder, previewing a file
 * name, opening the recording folder, and starting or stopping recordings and streams. Each
 * handler reads its arguments first and fails on a bad one before anything has changed. Longer
 * work is either registered on the blocking route or handed back as a Rest, which holds only what
 * it captured. The setup creates the engines that the handlers use, so it has to come before any
 * command.
 */
#include "cast/cast_commands.h"

#include "base/strings.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/cast_settings.h"
#include "cast/recording_control.h"
#include "cast/recording_plan.h"
#include "cast/streaming_control.h"
#include "containers/file_names.h"
#include "engine/requests.h"
#include "platform/open_folder.h"
#include "platform/screen_share.h"
#include "state/data_dir.h"
#include "state/events.h"
#include "state/exit_steps.h"

namespace zuno {

// Reads as a plain boolean; a list of those has no addressable elements.
struct Flag {
  bool on = false;
};
// The null pointer only selects the overload by its type. `on` is the sole member and lies at the
// address of its Flag, so the shape of a bool fits.
static const JsonShape& json_shape(const Flag*) { return json_shape(static_cast<const bool*>(nullptr)); }

namespace {

Result<CommandAnswer> cast_set(App& app, const CommandArgs& args) {
  auto config = TRY(args.get<CastConfig>("config"));
  auto flags = TRY(args.get<std::optional<std::vector<Flag>>>("clearKeys"));
  std::vector<bool> clear_keys;
  for (Flag flag : flags.value_or(std::vector<Flag>())) clear_keys.push_back(flag.on);
  TRY(store_cast_settings(app, std::move(config), clear_keys));
  // Reached only when the settings were stored: a failure above returns early and leaves the
  // refusal in place.
  forget_recording_refusal();
  return Rest{[&app]() -> Result<CommandAnswer> {
    cast_settings_changed();
    return run_cast_get(app);
  }};
}

// The name that recorder 1 would give its first file. Containers other than these two show as MP4.
Result<CommandAnswer> cast_name_preview(App& app, const CommandArgs& args) {
  // A throwaway recorder built from the arguments; the stored settings are neither read here nor
  // changed.
  RecorderCfg recorder;
  recorder.name_pattern = TRY(args.get<std::string>("pattern"));
  recorder.source = TRY(args.get<std::string>("source"));
  recorder.format = TRY(args.get<std::string>("format"));
  std::string name = expand_name_template(build_recording_plan(app, 1, recorder).target.name, 1);
  bool shown = recorder.format == "ts" || recorder.format == "mov";
  return Json(valid_utf8(name + "." + (shown ? recorder.format : "mp4")));
}

// Fails with the reason why nothing of this quality would start.
Result<CommandAnswer> cast_try_encoder(App& app, const CommandArgs& args) {
  const auto quality = TRY(args.get<EncodeQuality>("quality"));
  // The lock ends with this statement, so it is not held while an encoder is opened, which can
  // take a while.
  const uint32_t fps = app.shared->settings.lock()->cast.fps;
  // Only settings that insist on the graphics card and are not for editing really open an encoder,
  // which is let go again at once. The others succeed untested.
  TRY(app.cast->try_encoding(clamp_video_settings(encoder_profile_from_quality("", quality), fps)));
  return Json();
}

Result<CommandAnswer> cast_open_folder(App& app, const CommandArgs& args) {
  uint64_t number = TRY(args.get<std::optional<uint64_t>>("n")).value_or(1);
  // Recorders count from 1, the list from 0: `n` = 3 reads entry 2. Both 0 and a missing `n` mean
  // the first recorder.
  size_t index = number == 0 ? 0 : number - 1;
  std::string typed;
  {
    // Held only to copy the text, so that nobody waits for the settings while the disk is being
    // used.
    auto settings = app.shared->settings.lock();
    const auto& recorders = settings->cast.recorders;
    if (index < recorders.size()) typed = recorders[index].folder;
  }
  const std::filesystem::path folder = find_recording_folder(typed).value_or(default_recording_folder());
  // A folder that cannot be created is no reason to fail the command; opening it is attempted all
  // the same.
  std::error_code ignored;
  std::filesystem::create_directories(folder, ignored);
  open_folder(folder);
  return Json();
}

// Moves an input that is recorded or sent by itself, on no screen, to its next or previous item.
Result<CommandAnswer> cast_input_step(App& app, const CommandArgs& args) {
  const auto key = TRY(args.get<std::string>("key"));
  const auto forward = TRY(args.get<bool>("forward"));
  // The answer follows as soon as the request is sent and does not tell whether the input moved.
  app.engine->send(request::VirtualOutputStep{.key = key, .forward = forward});
  return Json();
}

}  // namespace

void set_up_cast(App& app) {
  // Both engines resolve their sources through the same function. It holds `app` by reference, so
  // App must outlive them.
  for (auto* engine : {&app.cast, &app.mix_cast}) {
    *engine = std::make_shared<CastEngine>();
    (*engine)->set_capture_resolver([&app](const std::string& source) { return resolve_capture_target(app, source); });
  }
  set_up_sharing(data_dir() / "shared-screens.json", [](const std::string& text, bool wrong) {
    emit_event("main", "desktop-asks", Json(Json::Object{{"text", text}, {"wrong", wrong}}).dump());
  });
  // Recordings need the time to finish their files.
  at_exit(ExitStage::Files, "zuno-stop-cast", std::chrono::seconds(30), [&app] { app.cast->stop_all(); });
}

void add_cast_commands(App& app) {
  const auto add = command_adder(app);
  add("cast_get", [](App& app, const CommandArgs&) -> Result<CommandAnswer> { return run_cast_get(app); });
  add("cast_set", cast_set);
  add("cast_name_preview", cast_name_preview);
  add("cast_try_encoder", cast_try_encoder, Route::Blocking);
  add("cast_input_step", cast_input_step);
  add("cast_open_folder", cast_open_folder, Route::Blocking);
  // A stop must not overtake its start, nor anyone wait for them.
  add("cast_record", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    // Read before the Rest is made, which takes `on` by value: `args` is only a reference and may
    // be gone when the Rest runs.
    const bool on = TRY(args.get<bool>("on"));
    return Rest{[&app, on]() -> Result<CommandAnswer> { return TRY(run_cast_record(app, on)); }, "recording"};
  });
  add("cast_stream", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const bool on = TRY(args.get<bool>("on"));
    return Rest{[&app, on]() -> Result<CommandAnswer> { return TRY(run_cast_stream(app, on)); }, "streaming"};
  });
  // Uses the same "streaming" name as `cast_stream`, so that switching one stream keeps its order
  // with switching them all, while recordings have a name of their own and are not held up.
  add("cast_stream_one", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto index = TRY(args.get<uint64_t>("index"));
    const bool on = TRY(args.get<bool>("on"));
    return Rest{[&app, index, on]() -> Result<CommandAnswer> { return TRY(run_cast_stream_one(app, index, on)); },
                "streaming"};
  });
}

}  // namespace zuno
