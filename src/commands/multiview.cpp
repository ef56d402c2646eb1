/*
 * Serves the monitor walls: it describes what a wall shows, answers and changes a wall's settings,
 * and switches a wall off when its window is closed. For each description the settings, the
 * engine's latest snapshot and the list of cues are fetched once, and the parts are built from
 * these as JSON. Cue addresses serve as version marks, so the cues last described to a wall are
 * kept alive until its next request. Changes to the settings go through change_wall.
 */
#include "commands/multiview.h"

#include <algorithm>
#include <map>

#include "audio/audio_mixer.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "cast/cast_engine.h"
#include "commands/commands.h"
#include "engine/requests.h"
#include "engine/video_reports.h"
#include "media/thumbnails.h"
#include "model/call_source.h"
#include "output/channels.h"
#include "output/walls.h"
#include "platform/monitors.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

// A missing index or 0 means the first wall, any other number the second, so 7 does not reach past
// the table. The pointer leads into the table itself and may be kept by work that runs later.
Result<const Wall*> wall_argument(const CommandArgs& args) {
  return &walls[TRY(args.get<std::optional<uint64_t>>("idx")).value_or(0) == 0 ? 0 : 1];
}

// Answers a copy, so the lock is held only for the copying.
MultiviewCfg settings_of(App& app, const Wall& wall) { return (*app.shared->settings.lock()).*wall.settings; }

// Asked for seven times a second, so without what is large: a title's design, the list of a document's pages.
Json describe_bus(const std::optional<BusState>& bus) {
  // No bus, or a bus without a cue, is described by an empty value.
  if (!bus || !bus->cue) return {};
  const Cue& cue = *bus->cue;
  Json::Object shown{{"displayName", cue.display_name}, {"id", cue.id.text()}, {"kind", record_to_json(cue.kind)}};
  if (cue.title) shown["title"] = Json::Object{{"template", (*cue.title)["template"]}};
  if (cue.list) shown["list"] = true;
  if (parse_call_source(cue.source)) shown["source"] = "call:";  // not the key
  // Copied before the lists are cleared, because the snapshot is shared with others and must stay
  // whole.
  SessionInfo info = bus->info;
  info.thumbnails.clear();
  info.step_counts.clear();
  return Json::Object{{"cue", std::move(shown)},
                      {"info", record_to_json(info)},
                      {"render", record_to_json(bus->render)},
                      {"version", reinterpret_cast<uintptr_t>(&cue)}};
}

Json describe_inputs(const std::vector<CuePtr>& cues) {
  Json::Array inputs;
  uint64_t number = 0;
  for (const CuePtr& cue : cues) {
    // Counted before hidden cues are skipped, so a number is the cue's place in the show: with the
    // second of three hidden, the wall gets 1 and 3.
    ++number;
    if (cue->opts.hide_mv) continue;
    const auto thumb = list_cue_thumbnails(*cue);
    inputs.push_back(Json::Object{{"health", record_to_json(cue->health)},
                                  {"id", cue->id.text()},
                                  {"kind", record_to_json(cue->kind)},
                                  {"n", number},
                                  {"name", cue->display_name},
                                  {"thumb", thumb ? Json(*thumb) : Json()},
                                  // An edit puts a new cue in the old one's place.
                                  {"version", reinterpret_cast<uintptr_t>(cue.get())}});
  }
  return inputs;
}

// Sums up the pipelines of the given kinds as one lamp: how many there are, the longest running
// time, and whether any has an error. Two streams at 12 and 40 seconds give n 2 and secs 40; none
// at all gives "on" false.
Json summarize(const std::vector<NamedStatus>& pipelines, std::initializer_list<PipelineKind> kinds) {
  uint64_t count = 0;
  double secs = 0;
  bool error = false;
  for (const NamedStatus& pipeline : pipelines) {
    if (std::ranges::find(kinds, pipeline.status.kind) == kinds.end()) continue;
    ++count;
    secs = std::max(secs, pipeline.status.secs);
    error |= pipeline.status.error.has_value();
  }
  return Json::Object{{"error", error}, {"n", count}, {"on", count > 0}, {"secs", secs}};
}

Json describe_levels(App& app) {
  // The settings are copied out under the lock, which is released before the mixer is asked for
  // its levels.
  const auto [inputs, muted, slides_muted] = [&] {
    auto settings = app.shared->settings.lock();
    // PowerPoint counts as muted by its own switch or by the master's. For the other inputs below,
    // only their own switch is reported.
    return std::tuple(settings->audio_inputs, settings->audio_master_mute, settings->audio_ppt_mute || settings->audio_master_mute);
  }();
  const ProgramLevel program = app.audio->read_program_level(), slides = app.audio->read_slides_level();
  const std::vector<InputReading> readings = app.audio->read_inputs();
  Json::Array levels{Json::Object{{"muted", muted}, {"name", "Zuno"}, {"peak", program.peak}, {"present", program.playing}},
                     Json::Object{{"muted", slides_muted}, {"name", "PowerPoint"}, {"peak", slides.peak}, {"present", slides.playing}}};
  for (const AudioInputCfg& input : inputs) {
    // Matched by id, as names may repeat. An input without a reading stays in the list with peak 0
    // and not present.
    const auto reading = std::ranges::find(readings, input.id, &InputReading::id);
    const bool found = reading != readings.end();
    levels.push_back(Json::Object{{"muted", input.muted},
                                  {"name", input.name},
                                  {"peak", found ? reading->peak : 0},
                                  {"present", found && reading->running}});
  }
  return levels;
}

// A wall knows a cue by its address: what it was told of stays until it is told anew, so that no other comes to lie there.
struct Told {
  EngineSnapshotPtr engine;
  std::vector<CuePtr> cues;
};

// Builds the whole state of one wall for its regular request. Everything about a cue comes from
// the `engine` and `cues` fetched here, the same two that are stored in `told`.
Result<CommandAnswer> describe_wall(App& app, const CommandArgs& args) {
  const Wall& wall = *TRY(wall_argument(args));
  MultiviewCfg settings = settings_of(app, wall);
  const bool on_screen = is_on_screen_of_show(wall);
  // Changes only the copy that is sent; the stored mode stays as it is.
  if (on_screen) settings.mode = "fullscreen";
  const auto channels = list_channels(app);
  // A stored channel beyond the last one falls back to the last: 5 with three channels becomes 2.
  // Without channels it is 0, and the subtraction is not reached.
  const uint64_t ch = channels.empty() ? 0 : std::min<uint64_t>(settings.channel, channels.size() - 1);
  const EngineSnapshotPtr engine = app.engine->latest();
  const std::vector<CuePtr> cues = app.shared->cues();
  // Allocated once and never freed, so it outlives every request, even one still running while the
  // process ends.
  static auto& told = *new Guarded<std::map<const Wall*, Told>>;
  (*told.lock())[&wall] = {engine, cues};
  const auto screen = std::ranges::find(engine->channels, ch, &ChannelSnapshot::ch);
  // The snapshot may lack a channel that is in the list; Program and Preview are then empty.
  const bool known = screen != engine->channels.end();
  const CastStatus cast = app.cast->status();

  Json::Object state{{"ch", ch}, {"config", record_to_json(settings)}, {"cues", describe_inputs(cues)}};
  state["onScreen"] = on_screen;
  state["program"] = known ? describe_bus(screen->program) : Json();
  const Json preview = known ? describe_bus(screen->preview) : Json();
  state["preview"] = preview;
  state["pvwId"] = preview["cue"]["id"];
  Json::Array seen;
  for (const Uuid& id : app.seen_by_audience({})) seen.push_back(id.text());
  state["pgmIds"] = std::move(seen);
  // The time is asked for only while Program renders a video; otherwise "video" is empty.
  const bool plays_film = known && screen->program && std::holds_alternative<RenderVideo>(screen->program->render);
  const auto time = plays_film ? get_video_time(format_program_label(screen->window)) : std::nullopt;
  state["video"] = time ? record_to_json(*time) : Json();
  Json::Array screens;
  for (size_t i = 0; i < channels.size(); ++i) {
    // A screen without a name is shown by its number, counted from 1.
    const std::string name = get_output_settings(*channels[i]).name;
    screens.push_back(name.empty() ? std::to_string(i + 1) : name);
  }
  state["screens"] = std::move(screens);
  state["cast"] = Json::Object{{"ndi", summarize(cast.outputs, {PipelineKind::Ndi, PipelineKind::NdiSend})},
                               {"rec", summarize(cast.outputs, {PipelineKind::Recording})},
                               {"stream", summarize(cast.outputs, {PipelineKind::Stream, PipelineKind::ScreenStream})}};
  state["levels"] = describe_levels(app);
  state["language"] = app.shared->settings.lock()->language;
  return Json(std::move(state));
}

Result<CommandAnswer> get_wall(App& app, const CommandArgs& args) {
  const Wall& wall = *TRY(wall_argument(args));
  Json::Array monitors;
  for (const MonitorInfo& monitor : list_monitors()) {
    // The object is built before it is added, so size() + 1 numbers the monitors from 1.
    monitors.push_back(Json::Object{{"device", monitor.device},
                                    {"h", monitor.rect.h},
                                    {"n", monitors.size() + 1},
                                    {"primary", monitor.primary},
                                    {"w", monitor.rect.w}});
  }
  // Only the first wall can be reported as held for casting.
  return Json(Json::Object{{"castUse", wall.label == walls[0].label && is_first_wall_held()}, {"config", record_to_json(settings_of(app, wall))}, {"monitors", monitors}});
}

// Replaces all settings of a wall with those given, so the sender must pass a complete set. The
// work itself is handed back as a Rest.
Result<CommandAnswer> set_wall(App& app, const CommandArgs& args) {
  const Wall* wall = TRY(wall_argument(args));
  const auto config = TRY(args.get<MultiviewCfg>("config"));
  // Read here because the later part must not depend on `args`, which belongs to this call.
  const bool by_itself = args.sender() == wall->label;
  return Rest{[&app, wall, config, by_itself]() -> Result<CommandAnswer> {
    change_wall(app, *wall, [&](MultiviewCfg& settings) { settings = config; });
    if (by_itself) give_keyboard(native_window(wall->label));  // the next key, too, is meant for it
    return Json();
  }, "multiview"};
}

}  // namespace

void switch_multiview_off(App& app, std::string_view label) {
  const auto wall = std::ranges::find(walls, label, &Wall::label);
  if (wall == walls.end()) return;
  // The thread gets the place in the table and not `label`, whose text may be gone by the time it
  // runs.
  start_detached("zuno-multiview-off", [&app, wall] {
    // Only the mode changes, so the wall comes back with its other settings when it is switched on
    // again.
    change_wall(app, *wall, [](MultiviewCfg& settings) { settings.mode = "off"; });
  });
}

void add_multiview_commands(App& app) {
  const auto add = command_adder(app);
  add("multiview_state", describe_wall, Route::Blocking);
  add("multiview_get", get_wall);
  add("multiview_set", set_wall);
  add("console_keys", [](App&, const CommandArgs&) -> Result<CommandAnswer> {
    bring_to_front(native_window("main"));
    return Json();
  });
}

}  // namespace zuno
