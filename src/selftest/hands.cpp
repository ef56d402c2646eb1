/*
 * Drives the running program as a test needs it and waits for the results. Inputs are added to or
 * edited in the shared show, preview() loads one into the engine, and take() presses the key and
 * waits until it has arrived on Program; show_on_program() joins the two. Waits on a channel poll
 * the engine's snapshots through wait_for_channel(), and TRY hands an error up to the caller. A
 * ShowBefore has to be made before anything is changed, because its destructor puts back what it
 * copied at the start.
 */
#include "selftest/hands.h"

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "commands/cue_edit.h"
#include "commands/inputs.h"
#include "engine/video_reports.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/channels.h"
#include "output/curtain.h"
#include "output/status.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"

namespace zuno {

using namespace std::chrono_literals;

void place_output(Step& step, OutputSettings settings, Rect window) {
  const ChannelPtr channel = get_channel(step.app, step.screen);
  channel->detached = true;
  settings.window_x = window.x;
  settings.window_y = window.y;
  settings.window_w = window.w;
  settings.window_h = window.h;
  {
    // The lock lives only in this block, so it is free again before the settings are applied. A
    // screen without an entry in the show is still placed, but not stored.
    auto show = step.app.shared->show.lock();
    if (step.screen < show->outputs.size()) show->outputs[step.screen] = settings;
  }
  apply_output_settings(*channel, settings);
  wait_until_arranged(10s);
}

Result<> place_two_outputs(Step& step, Rect first, Rect second) {
  // The comma makes 0 the script's value instead of what addOutput() returns.
  in_console("addOutput(), 0");
  if (!wait_until([&] { return list_channels(step.app).size() > 1; }, 15s)) return fail("second screen not added");
  place_output(step, {}, first);
  OutputSettings settings;
  settings.window_x = second.x;
  settings.window_y = second.y;
  settings.window_w = second.w;
  settings.window_h = second.h;
  TRY(command(step, "set_output", {{"ch", 1}, {"settings", record_to_json(settings)}}));
  return {};
}

Rect place_measured_output(Step& step) {
  const char* variable = std::getenv("ZUNO_EVAL_OUTPUT");
  const std::string wish = variable ? variable : "";
  Rect window;
  char rest = 0;
  // The %c catches leftovers: "10,20,640,360" fills 4 fields, while "10,20,640,360x" fills 5 and
  // is refused just like too few. The whole rectangle is then replaced, so no half-read numbers
  // remain.
  if (std::sscanf(wish.c_str(), "%d ,%d ,%d ,%d %c", &window.x, &window.y, &window.w, &window.h, &rest) != 4)
    window = {600, 80, 1280, 720};
  // "auto" does not parse either, so the default rectangle is returned although no window was
  // moved.
  if (wish != "auto") place_output(step, {}, window);
  return window;
}

// The first screen's settings are kept apart for a show whose own list of outputs is empty.
ShowBefore::ShowBefore(Step& step)
    : step_(step), show_(*step.app.shared->show.lock()), first_(get_output_settings(*get_channel(step.app, 0))) {}

ShowBefore::~ShowBefore() {
  // Program is told to end before the old show goes in. A wait that runs out is ignored, so the
  // rest is still put back.
  step_.app.engine->send(request::EndProgram{screen_at(step_.app, 0)});
  (void)wait_for_channel(step_, [](const ChannelSnapshot& state) { return !state.program; });
  const ChannelPtr screen = get_channel(step_.app, 0);
  (void)set_curtain(*screen, CurtainMode::None);
  *step_.app.shared->show.lock() = show_;
  (void)match_output_channels(step_.app, show_.outputs.empty() ? std::vector{first_} : show_.outputs);
  screen->detached = false;
  apply_output_settings(*screen, get_output_settings(*screen));
  // Comes last, so that it works on the restored show.
  step_.app.shared->autosave_and_emit_show();
}

// An answer that is a value is handed on, one that is JSON text is parsed, and any other kind
// gives null.
Result<Json> command(Step& step, std::string_view name, Json::Object arguments) {
  CommandAnswer answer = TRY(step.app.commands.run(name, Json(std::move(arguments))));
  if (Json* value = std::get_if<Json>(&answer)) return std::move(*value);
  if (auto* text = std::get_if<JsonText>(&answer)) return parse_json(text->text);
  return Json();
}

Result<std::vector<CuePtr>> add_inputs(Step& step, const std::vector<std::string>& files) {
  std::vector<std::string> paths;
  for (const std::string& file : files) {
    const std::filesystem::path sample = step.samples / file;
    const std::filesystem::path path = std::filesystem::exists(sample) ? sample : std::filesystem::absolute(file);
    // Every path is checked before the first file is added, so a missing one leaves the show as it
    // was.
    if (!std::filesystem::exists(path)) return fail("khong co tep " + file);
    paths.push_back(path.string());
  }
  const size_t before = step.app.shared->cues().size();
  add_source_files(step.app, paths);
  const std::vector<CuePtr> cues = step.app.shared->cues();
  // The new cues are cut from the end of the list: with 3 before and 2 files there must be 5, and
  // the last two are returned. With any other count that cut would be wrong.
  if (cues.size() != before + files.size()) return fail("khong them duoc input");
  return std::vector<CuePtr>(cues.begin() + static_cast<ptrdiff_t>(before), cues.end());
}

Result<CuePtr> add_colour(Step& step, std::string_view colour, std::string_view name) {
  TRY(add_generated_cue(step.app, "colour", std::string(colour), "", std::string(name)));
  return step.app.shared->cues().back();
}

Result<CuePtr> add_bars(Step& step) {
  TRY(add_generated_cue(step.app, "bars", "", "", "Bars"));
  return step.app.shared->cues().back();
}

// Works on a copy of the cue as it is stored now, since the caller's pointer may date from before
// an earlier edit. Go on with the returned cue afterwards.
Result<CuePtr> edit_input(Step& step, const CuePtr& cue, const std::function<void(Cue&)>& edit) {
  const CuePtr stored = step.app.shared->find_cue(cue->id);
  if (!stored) return fail(cue->display_name);
  Cue edited = *stored;
  edit(edited);
  TRY(replace_cue(step.app, edited));
  return step.app.shared->find_cue(cue->id);
}

Result<ChannelSnapshot> read_channel(Step& step) {
  auto state = step.app.engine->query(screen_at(step.app, step.screen));
  if (!state) return fail("engine khong tra loi");
  return std::move(*state);
}

// The state is tested before the clock, so one look happens whatever the limit. An engine that
// does not answer ends the wait at once.
Result<ChannelSnapshot> wait_for_channel(Step& step, const std::function<bool(const ChannelSnapshot&)>& reached,
                                         std::chrono::seconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  for (;;) {
    ChannelSnapshot state = TRY(read_channel(step));
    if (reached(state)) return state;
    if (std::chrono::steady_clock::now() > end) return fail(fmt::format("het thoi gian cho ({} s)", limit.count()));
    std::this_thread::sleep_for(50ms);
  }
}

Result<> press(Step& step, Action action, std::optional<Transition> transition) {
  // Sleeping before the command keeps presses that follow each other at least 200 ms apart.
  std::this_thread::sleep_for(200ms);
  TRY(command(
      step, "command",
      {{"ch", step.screen}, {"cmd", enum_name(action)}, {"transition", transition ? Json(enum_name(*transition)) : Json()}}));
  return {};
}

Result<> preview(Step& step, const CuePtr& cue, std::optional<uint32_t> item) {
  const CuePtr stored = step.app.shared->find_cue(cue->id);
  if (!stored) return fail("khong co cue");
  step.app.engine->send(request::LoadPreview{stored, item, screen_at(step.app, step.screen)});
  const auto loaded = [&](const ChannelSnapshot& state) {
    // The id is compared because an earlier cue may still be there. States from Ready on end the
    // wait, and Error is told apart from them below.
    return state.preview && state.preview->cue->id == cue->id && state.preview->info.state >= SessionState::Ready;
  };
  const ChannelSnapshot state = TRY(wait_for_channel(step, loaded, 30s));
  if (state.preview->info.state == SessionState::Error) {
    return fail(stored->display_name, Error(state.preview->info.error.value_or("Preview")));
  }
  return {};
}

Result<> take(Step& step, std::optional<Transition> transition) {
  const ChannelSnapshot before = TRY(read_channel(step));
  if (!before.preview) return fail("Preview trong");
  // Remembered now, because Preview may hold something else after the take.
  const Uuid id = before.preview->cue->id;
  TRY(press(step, Action::Take, transition));
  const auto arrived = [&](const ChannelSnapshot& state) {
    return state.program && state.program->cue->id == id && !state.program->info.in_transition;
  };
  TRY(wait_for_channel(step, arrived));
  return {};
}

Result<> show_on_program(Step& step, const CuePtr& cue) {
  TRY(preview(step, cue));
  TRY(take(step));
  // On a busy machine a large picture comes seconds later.
  const std::string page = window_label("program", *get_channel(step.app, step.screen));
  wait_until(
      [&] {
        // A page without images passes at once, as every() is true for an empty list. The result
        // of the wait is not used, so pictures that still load after 30 s do not make this fail.
        return evaluate_script(page, "[...document.images].every((image) => image.complete)").value_or(Json()).bool_or(false);
      },
      30s);
  return {};
}

Result<> overlay_on(Step& step, size_t slot, const CuePtr& cue) {
  // The slot goes into the function's name, so slot 2 runs OverlayInput2In.
  return step.app.functions.run(fmt::format("OverlayInput{}In", slot), cue->id.text(), "");
}

void overlay_off(Step& step, size_t slot) {
  (void)step.app.functions.run(fmt::format("OverlayInput{}Off", slot), "", "");
}

std::optional<VideoTime> program_video(Step& step) {
  return get_video_time(window_label("program", *get_channel(step.app, step.screen)));
}

}  // namespace zuno
