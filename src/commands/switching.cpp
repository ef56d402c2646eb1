#include <algorithm>

#include "base/newest_tasks.h"
#include "base/worker_pool.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "engine/requests.h"
#include "model/layers.h"
#include "output/channels.h"
#include "output/curtain.h"
#include "output/overlays.h"
#include "output/web_pages.h"
#include "state/events.h"

// Loading Preview, taking it to Program, stepping, the curtain keys and the transport of videos. The engine does
// the work; the console learns the outcome from the event `engine`.

namespace zuno {

namespace {

// Each of these keys puts its curtain down, and up again when it hangs already.
CurtainMode curtain_after(Action key, CurtainMode now) {
  CurtainMode wanted = key == Action::Black  ? CurtainMode::Black
                       : key == Action::Hold ? CurtainMode::Hold
                       : key == Action::Still ? CurtainMode::Still
                                              : CurtainMode::None;
  return wanted == now ? CurtainMode::None : wanted;
}

Result<CommandAnswer> run_command(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto action = TRY(args.get<Action>("cmd"));
  const auto transition = TRY(args.get<std::optional<Transition>>("transition"));

  if (action == Action::Black || action == Action::Hold || action == Action::Still || action == Action::Restore) {
    auto channel = get_channel(app, ch);
    TRY(set_curtain(*channel, curtain_after(action, get_curtain_mode(*channel))));
    return Json();
  }
  const ScreenId screen = screen_at(app, ch);
  if (action != Action::Take) {
    app.engine->send(request::ProgramCommand{screen, action});
    return Json();
  }
  // With a cue, that one is taken instead of what Preview holds.
  const auto id = TRY(args.get<std::optional<Uuid>>("cueId"));
  if (!id) {
    app.engine->send(request::ProgramCommand{screen, action, transition});
    return Json();
  }
  CuePtr cue = app.shared->find_cue(*id);
  if (!cue) return std::unexpected(cue_not_found());
  const auto index = TRY(args.get<std::optional<uint32_t>>("index"));
  const auto position = TRY(args.get<std::optional<double>>("position"));
  app.engine->send(request::TakeCue{screen, cue, transition, index, position});
  return Json();
}

// Relays the T-bar to the Program page, which draws Preview over Program with the bar's position as opacity.
Result<CommandAnswer> move_tbar(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto phase = TRY(args.get<std::string>("phase"));
  const auto pos = TRY(args.get<double>("pos"));
  Json payload = Json::Object{{"phase", phase}};
  if (phase == "begin") {
    auto state = app.engine->query(screen_at(app, ch));
    const bool has_preview = state && state->preview && state->preview->cue;
    payload["render"] = has_preview ? record_to_json(state->preview->render) : Json();
    const auto layout = has_preview ? clone_input_layout(*state->preview->cue) : std::nullopt;
    payload["layout"] = layout ? record_to_json(*layout) : Json();
  } else {
    payload["pos"] = pos;
  }
  emit_event(format_program_label(get_channel(app, ch)->window_number), "tbar", payload.dump());
  return Json();
}

// Loop, mute and volume chosen on the air stay with the cue; position and speed do not. True when the cue changed.
bool keep_in_cue(Cue& cue, const VideoOp& op) {
  if (auto* loop = std::get_if<VideoLoop>(&op)) {
    cue.loop_video = loop->on;
  } else if (auto* mute = std::get_if<VideoMute>(&op)) {
    cue.muted = mute->on;
  } else if (auto* volume = std::get_if<VideoVolume>(&op)) {
    cue.volume = static_cast<uint8_t>(std::clamp(volume->v, 0.0f, 100.0f));
  } else {
    return false;
  }
  return true;
}

// Changes what the show holds of an input whose slider moves, many times a second: the show that holds the last of those
// changes is announced, and no TAKE waits for it. The engine hears of each, or Preview's own copy would come on air as it
// was. `change` answers whether it has changed anything. `update`: what the engine hears in any case.
Result<CommandAnswer> keep_slider(App& app, const Uuid& id, const std::function<bool(Cue&)>& change,
                                  request::CueUpdated update = {}) {
  {
    auto show = app.shared->show.lock();
    auto stored = std::ranges::find(show->cues, id, &Cue::id);
    if (stored != show->cues.end()) {
      auto cue = std::make_shared<Cue>(**stored);
      if (change(*cue)) {
        if (cue->muted != (*stored)->muted) update.muted = cue->muted;
        if (cue->loop_video != (*stored)->loop_video) update.looped = cue->loop_video;
        if (cue->volume != (*stored)->volume) update.volume = cue->volume;
        update.cue = *stored = std::move(cue);
      }
    }
  }
  if (!update.cue) return Json();
  app.engine->send(std::move(update));
  static auto& announcements = *new NewestTasks(run_blocking);
  const auto announce = [&app]() -> Result<> {
    app.shared->autosave_and_emit_show();
    return {};
  };
  return Rest{[told = announcements.set("show", announce)]() -> Result<CommandAnswer> {
    TRY(told.get());
    return Json();
  }};
}

Result<CommandAnswer> control_video(App& app, const CommandArgs& args) {
  const ScreenId screen = screen_at(app, TRY(args.get<uint64_t>("ch")));
  const auto program = TRY(args.get<bool>("program"));
  const auto op = TRY(args.get<VideoOp>("op"));
  const auto id = TRY(args.get<std::optional<Uuid>>("cue"));
  app.engine->send(request::VideoControl{op, screen, program, id});
  if (!id) return Json();
  request::CueUpdated update;
  if (program) update.screen = screen;
  return keep_slider(app, *id, [&](Cue& cue) { return keep_in_cue(cue, op); }, std::move(update));
}

// The sound of a web page on that screen's Program, and for the next time.
Result<CommandAnswer> control_web_sound(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto id = TRY(args.get<Uuid>("cue"));
  const uint8_t volume = std::min<uint8_t>(TRY(args.get<uint8_t>("volume")), 100);
  const auto muted = TRY(args.get<bool>("muted"));
  const auto change = [&](Cue& cue) {
    cue.volume = volume;
    cue.muted = muted;
    return true;
  };
  const ChannelPtr channel = get_channel(app, ch);
  {
    auto state = channel->state.lock();
    if (state->program_cue && state->program_cue->id == id) {
      auto played = std::make_shared<Cue>(*state->program_cue);
      change(*played);
      state->program_cue = std::move(played);
    }
  }
  set_web_page_volume(*channel);
  return keep_slider(app, id, change, {nullptr, muted, {}, volume, channel->window_number});
}

// The volume of a film or of music, wherever it plays now and for the next time.
Result<CommandAnswer> set_input_volume(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<Uuid>("id"));
  const uint8_t volume = std::min<uint8_t>(TRY(args.get<uint8_t>("volume")), 100);
  for (const ChannelPtr& channel : list_channels(app)) set_overlay_volume(*channel, id, volume);
  return keep_slider(app, id, [&](Cue& cue) { return std::exchange(cue.volume, volume) != volume; });
}

}  // namespace

void add_switching_commands(App& app) {
  const auto add = command_adder(app);
  add("command", run_command);
  add("tbar", move_tbar);
  add("video_ctl", control_video);
  add("web_audio", control_web_sound);
  add("input_volume", set_input_volume);

  add("select_preview", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const ScreenId screen = screen_at(app, TRY(args.get<uint64_t>("ch")));
    const auto id = TRY(args.get<Uuid>("id"));
    const auto index = TRY(args.get<std::optional<uint32_t>>("index"));
    CuePtr cue = app.shared->find_cue(id);
    if (!cue) return std::unexpected(cue_not_found());
    app.engine->send(request::LoadPreview{cue, index, screen});
    return Json();
  });
  add("preview_goto", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const ScreenId screen = screen_at(app, TRY(args.get<uint64_t>("ch")));
    app.engine->send(request::PreviewGoto{screen, TRY(args.get<uint32_t>("index"))});
    return Json();
  });
  add("preview_step", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const ScreenId screen = screen_at(app, TRY(args.get<uint64_t>("ch")));
    app.engine->send(request::PreviewStep{screen, TRY(args.get<bool>("forward"))});
    return Json();
  });
  add("program_goto", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const ScreenId screen = screen_at(app, TRY(args.get<uint64_t>("ch")));
    app.engine->send(request::ProgramGoto{screen, TRY(args.get<uint32_t>("index"))});
    return Json();
  });
  add("end_program", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    app.engine->send(request::EndProgram{screen_at(app, TRY(args.get<uint64_t>("ch")))});
    return Json();
  });
  add("aux_step", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const ScreenId screen = screen_at(app, TRY(args.get<uint64_t>("ch")));
    app.engine->send(request::AuxStep{screen, TRY(args.get<bool>("forward"))});
    return Json();
  });
}

}  // namespace zuno
