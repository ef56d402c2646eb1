/*
 * Turns camera commands and "PTZ" functions into a PtzCmd, and edits the show's camera list and
 * preset inputs. A PTZ function goes through cmd_of() and waits until its command is sent, while
 * `ptz_cmd` queues it at once and leaves the waiting for later. Both edits change the show under
 * its lock, then save and announce it. Triggers name a camera by its name, so the list is replaced
 * only after they have been given the new names.
 */
#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"
#include "control/ptz_cameras.h"
#include "model/new_names.h"
#include "model/ptz_inputs.h"
#include "state/exit_steps.h"

namespace zuno {
namespace {

// Ignores case and outer spaces, so " ptzRecall " counts too.
bool is_preset_recall(const Trigger& trigger) { return lower_ascii(trimmed(trigger.function)) == "ptzrecall"; }

// "0.3" gives 0.3 and "4" gives 1. Zero, a negative number or text that is no number gives half
// speed, so the sign never turns a move around: the function's name alone sets its direction.
float speed_from_value(std::string_view value) {
  const double speed = read_decimal(value).value_or(0);
  return speed > 0 ? static_cast<float>(std::min(speed, 1.0)) : 0.5f;
}

// Names are compared in lower case. What no branch catches becomes a stop of everything, which is
// how PTZStop, PTZMoveStop and PTZZoomStop all end here.
Result<PtzCmd> cmd_of(const FunctionCall& call) {
  const float speed = speed_from_value(call.value);
  if (call.op == "ptzrecall" || call.op == "ptzpreset") {
    // Checked against the range of uint8_t before the cast, so "256" fails instead of wrapping
    // around to preset 0.
    const auto preset = read_unsigned(call.value, UINT8_MAX);
    if (!preset) return fail("Value must be a preset number");
    return PtzRecall{static_cast<uint8_t>(*preset)};
  }
  if (call.op == "ptzhome") return PtzHome{};
  if (call.op == "ptzmoveup") return PtzMove{0, speed};
  if (call.op == "ptzmovedown") return PtzMove{0, -speed};
  if (call.op == "ptzmoveleft") return PtzMove{-speed, 0};
  if (call.op == "ptzmoveright") return PtzMove{speed, 0};
  if (call.op == "ptzzoomin") return PtzZoom{speed};
  if (call.op == "ptzzoomout") return PtzZoom{-speed};
  if (call.op == "ptzfocusauto") return PtzAutoFocus{};
  return PtzStop{};
}

// A preset input belongs behind the camera's own input, and behind its earlier presets.
size_t place_for_preset(const std::vector<CuePtr>& cues, const Uuid& input, const std::string& camera) {
  const auto last = std::ranges::find_if(cues.rbegin(), cues.rend(), [&](const CuePtr& cue) {
    return cue->id == input || std::ranges::any_of(cue->triggers, [&](const Trigger& each) {
             return is_preset_recall(each) && each.input == camera;
           });
  });
  // Counted from the front, this is the index just behind the match: with the camera at 1 and its
  // preset at 2 of four inputs, `last` is one step from the back and 4 - 1 gives 3. Without a
  // match the input goes to the end.
  return last == cues.rend() ? cues.size() : static_cast<size_t>(cues.rend() - last);
}

}  // namespace

void set_ptz_cameras(App& app, std::vector<PtzCam> cameras) {
  std::erase_if(cameras, [](const PtzCam& each) { return each.id.empty() || is_blank(each.host); });
  {
    auto show = app.shared->show.lock();
    // Has to come before the move below, since it compares the stored list with the new one.
    follow_new_names(*show, new_names(show->ptz, cameras), is_ptz_function);
    show->ptz = std::move(cameras);
  }
  // Otherwise a camera whose address has changed could still be reached through its old
  // connection.
  close_ptz_links();
  app.shared->autosave_and_emit_show();
}

Result<std::string> add_ptz_preset_input(App& app, std::string_view key, uint8_t preset) {
  const PtzCam camera = TRY(find_ptz_camera(app, key));
  const auto cues = app.shared->cues();
  const auto own = std::ranges::find_if(cues, [&](const CuePtr& cue) { return cue->id.text() == camera.input; });
  if (own == cues.end()) {
    return fail(tr("Pick the camera's input first (Cameras…)", "Hãy chọn input của camera trước (Camera…)"));
  }
  const CuePtr input = *own;
  // Saved before anything is added, so a camera that can't be reached leaves the show as it was.
  // The show is not locked during this wait.
  TRY(send_ptz_cmd(camera, PtzSave{preset}));

  auto cue = std::make_shared<Cue>(*input);
  cue->id = TRY(new_uuid());
  const std::string& name = is_blank(input->display_name) ? camera.name : input->display_name;
  cue->display_name = fmt::format("{} · Preset {}", name, preset);
  cue->iso = false;  // one camera is recorded once, however many presets it has
  // It also sends its picture once, to one port or to one caller: all its inputs share the receiver. A local camera that
  // is replaced in its own input is replaced in all.
  const bool shares = cue->kind == SourceKind::Stream || cue->kind == SourceKind::Camera;
  // A copy of an input that is itself virtual keeps the target it has, so all of them point to the
  // same input.
  if (shares && !cue->opts.virtual_of) cue->opts.virtual_of = input->id;
  // The camera's own input may already recall a position in Preview; with both triggers the copy
  // would send the camera to two places. Its other triggers stay.
  std::erase_if(cue->triggers, [](const Trigger& each) { return each.event == "pvw" && is_preset_recall(each); });
  cue->triggers.push_back({"pvw", "PTZRecall", camera.name, std::to_string(preset), 0});
  {
    auto show = app.shared->show.lock();
    // Looked up in the list as it is now, because inputs may have come or gone while the camera
    // was saving.
    const size_t place = place_for_preset(show->cues, input->id, camera.name);
    show->cues.insert(show->cues.begin() + static_cast<ptrdiff_t>(place), cue);
  }
  app.shared->autosave_and_emit_show();
  return cue->display_name;
}

void add_ptz_commands(App& app) {
  const auto add = command_adder(app);
  add("ptz_set", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    set_ptz_cameras(app, TRY(args.get<std::vector<PtzCam>>("cams")));
    return Json();
  });
  // It takes its place in the camera's queue in the sender's turn, so that a Stop never overtakes its move.
  add("ptz_cmd", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto id = TRY(args.get<std::string>("id"));
    const auto cmd = TRY(args.get<PtzCmd>("cmd"));
    const PtzCam camera = TRY(find_ptz_camera(app, id));
    // The capture queues the command while the handler still runs; only the wait for its result is
    // left to the Rest.
    return Rest{[sent = queue_ptz_cmd(camera, cmd, args.sender())]() -> Result<CommandAnswer> {
      TRY(sent.get());
      return Json();
    }};
  });
  // Takes the blocking route because it waits for the camera to save its position.
  add("ptz_preset_input", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto id = TRY(args.get<std::string>("id"));
    const auto preset = TRY(args.get<uint8_t>("preset"));
    return Json(TRY(add_ptz_preset_input(app, id, preset)));
  }, Route::Blocking);

  app.shared->on_show_changed.push_back([&app] { stop_cameras_not_in(*app.shared->show.lock()); });
  // stop_cameras() queues every stop before the first wait, and each camera has its own queue. Two
  // that can't be reached therefore take roughly 1.5 s together, not 3 s.
  at_exit(ExitStage::Files, "zuno-stop-cameras", std::chrono::seconds(2), [] {
    for (const NewestTasks::Outcome& stopped : stop_cameras()) stopped.wait();
  });
}

void add_ptz_functions(App& app) {
  const auto add = function_adder(app);
  // All names share one handler, and cmd_of() tells them apart. A name added here without a branch
  // there would stop the camera.
  for (const char* name : {"PTZRecall", "PTZPreset", "PTZHome", "PTZStop", "PTZMoveUp", "PTZMoveDown", "PTZMoveLeft",
                           "PTZMoveRight", "PTZMoveStop", "PTZZoomIn", "PTZZoomOut", "PTZZoomStop", "PTZFocusAuto"}) {
    add(name, [](App& app, const FunctionCall& call) -> Result<> {
      const PtzCam camera = TRY(find_ptz_camera(app, call.input));
      return send_ptz_cmd(camera, TRY(cmd_of(call)));
    });
  }
}

}  // namespace zuno
