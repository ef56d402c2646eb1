#include "commands/multiview.h"

#include <algorithm>
#include <array>
#include <set>
#include <thread>

#include "audio/audio_mixer.h"
#include "base/log.h"
#include "base/thread.h"
#include "cast/cast_engine.h"
#include "commands/commands.h"
#include "engine/requests.h"
#include "engine/video_reports.h"
#include "media/thumbnails.h"
#include "output/arrange.h"
#include "output/output_windows.h"
#include "output/window_order.h"
#include "platform/web_window.h"
#include "state/events.h"

namespace zuno {

namespace {

struct Wall {
  std::string_view label, title;
  MultiviewCfg AppSettings::*settings;
};
constexpr std::array<Wall, 2> walls{{{"multiview", "Zuno Multiview", &AppSettings::multiview},
                                     {"multiview2", "Zuno Multiview 2", &AppSettings::multiview2}}};

Result<const Wall*> wall_argument(const CommandArgs& args) {
  return &walls[TRY(args.get<std::optional<uint64_t>>("idx")).value_or(0) == 0 ? 0 : 1];
}

MultiviewCfg settings_of(App& app, const Wall& wall) { return (*app.shared->settings.lock()).*wall.settings; }

bool contains(const Rect& rect, int32_t x, int32_t y) {
  return x >= rect.x && x < rect.x + rect.w && y >= rect.y && y < rect.y + rect.h;
}
bool meet(const Rect& a, const Rect& b) {
  return a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;
}

// --- the windows

std::vector<std::string> monitors_of_screens(App& app) {
  std::vector<std::string> names;
  for (const ChannelPtr& channel : list_channels(app)) names.push_back(get_output_settings(*channel).monitor);
  return names;
}

// The lowest window of a screen of the show that lies there; the wall must not cover it, not even for a moment.
WindowId find_screen_window(App& app, const Rect& rect) {
  for (const ChannelPtr& channel : list_channels(app)) {
    const auto order = channel->state.lock()->arranged;
    const bool on_monitor = order && order->on_screen && !order->anchor && !order->shown.empty();
    if (on_monitor && meet(*order->on_screen, rect)) return order->shown.front().window;
  }
  return 0;
}

// Which walls are ordinary windows now. Guarded by the lock of apply_wall.
std::set<std::string_view>& framed_walls() {
  static auto& labels = *new std::set<std::string_view>;
  return labels;
}

void create_wall(const Wall& wall, const WallPlace& place) {
  wait_for_initial_outputs();
  std::lock_guard held(window_creation_lock());
  WebWindowOptions options;
  options.label = wall.label;
  options.page = "multiview.html";
  options.title = wall.title;
  // One without a frame comes above everything at first: out of sight, until it gets its place.
  options.rect = place.framed ? place.rect : Rect{-32000, -32000, place.rect.w, place.rect.h};
  options.frame = place.framed;
  if (const auto created = create_web_window(options); !created) {
    log_warn("zuno::multiview", "Multiview window: {}", created.error().full());
    return;
  }
  set_page_muted(wall.label, true);  // what our pages play is in the recording
  framed_walls().erase(wall.label);
  if (place.framed) framed_walls().insert(wall.label);
}

// Brings the window in line with the settings.
void apply_wall(App& app, const Wall& wall) {
  static std::mutex& one_at_a_time = *new std::mutex;
  std::lock_guard held(one_at_a_time);
  std::optional<Rect> standing = web_window_rect(wall.label);
  const auto place = find_wall_place(settings_of(app, wall), list_monitors(), standing, monitors_of_screens(app));
  if (standing && (!place || place->framed != framed_walls().contains(wall.label))) {
    destroy_web_window(wall.label);
    standing.reset();
  }
  if (!place) return;
  if (!standing) create_wall(wall, *place);
  const WindowId window = native_window(wall.label);
  if (!place->framed && window && standing != place->rect) {
    const WindowId screen = find_screen_window(app, place->rect);
    place_window(window, place->rect, screen ? Placement::BelowOther : Placement::Topmost, screen);
    const Rect console = web_window_rect("main").value_or(Rect{});
    // Over the console it needs the keyboard: Escape makes it a window again.
    if (!screen && contains(place->rect, console.x + console.w / 2, console.y + console.h / 2)) bring_to_front(window);
  }
  arrange_all_outputs(app);  // a new window may have come above them
}

void change_wall(App& app, const Wall& wall, const std::function<void(MultiviewCfg&)>& change) {
  change((*app.shared->settings.lock()).*wall.settings);
  app.shared->save_settings();
  apply_wall(app, wall);
  const MultiviewCfg now = settings_of(app, wall);
  log_info("zuno::multiview", "Multiview: {} ({})", now.mode, now.layout);
  emit_event("main", "multiview", record_to_text(now));
}

// --- what they show

// On any screen: the inputs on Program with their layers, and the overlays.
std::set<Uuid> seen_by_audience(App& app, const EngineSnapshot& engine) {
  std::set<Uuid> seen;
  const auto add = [&seen](const std::optional<BusState>& bus) {
    if (!bus || !bus->cue) return;
    seen.insert(bus->cue->id);
    for (const LayerCfg& layer : bus->cue->layers.value_or(std::vector<LayerCfg>{})) seen.insert(layer.cue);
    for (const LayerCfg& layer : bus->cue->input_layers) seen.insert(layer.cue);
  };
  for (const ChannelSnapshot& screen : engine.channels) {
    add(screen.program);
    add(screen.aux);
  }
  for (const ChannelPtr& channel : list_channels(app)) {
    for (const auto& item : get_overlay_slots(*channel, false)) {
      if (!item) continue;
      seen.insert(item->cue_id);
      for (const OverlayItem& layer : item->subs) seen.insert(layer.cue_id);
    }
  }
  return seen;
}

// Asked for seven times a second, so without what is large: a title's design, the list of a document's pages.
Json describe_bus(const std::optional<BusState>& bus) {
  if (!bus || !bus->cue) return {};
  const Cue& cue = *bus->cue;
  Json::Object shown{{"displayName", cue.display_name}, {"id", cue.id.text()}, {"kind", record_to_json(cue.kind)}};
  if (cue.title) shown["title"] = Json::Object{{"template", (*cue.title)["template"]}};
  if (cue.list) shown["list"] = true;
  SessionInfo info = bus->info;
  info.thumbnails.clear();
  info.step_counts.clear();
  return Json::Object{{"cue", std::move(shown)}, {"info", record_to_json(info)}, {"render", record_to_json(bus->render)}};
}

Json describe_inputs(App& app) {
  Json::Array inputs;
  uint64_t number = 0;
  for (const CuePtr& cue : app.shared->cues()) {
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

Json summarize(const std::vector<NamedStatus>& pipelines, std::string_view prefix) {
  uint64_t count = 0;
  double secs = 0;
  bool error = false;
  for (const NamedStatus& pipeline : pipelines) {
    if (!pipeline.id.starts_with(prefix)) continue;
    ++count;
    secs = std::max(secs, pipeline.status.secs);
    error |= pipeline.status.error.has_value();
  }
  return Json::Object{{"error", error}, {"n", count}, {"on", count > 0}, {"secs", secs}};
}

Json describe_levels(App& app) {
  const auto [inputs, muted] = [&] {
    auto settings = app.shared->settings.lock();
    return std::pair(settings->audio_inputs, settings->audio_master_mute);
  }();
  const ProgramLevel program = app.audio->read_program_level();
  const std::vector<InputReading> readings = app.audio->read_inputs();
  Json::Array levels{Json::Object{{"muted", muted}, {"name", "Zuno"}, {"peak", program.peak}, {"present", program.playing}}};
  for (const AudioInputCfg& input : inputs) {
    const auto reading = std::ranges::find(readings, input.id, &InputReading::id);
    const bool found = reading != readings.end();
    levels.push_back(Json::Object{{"muted", input.muted},
                                  {"name", input.name},
                                  {"peak", found ? reading->peak : 0},
                                  {"present", found && reading->running}});
  }
  return levels;
}

Result<CommandAnswer> describe_wall(App& app, const CommandArgs& args) {
  const MultiviewCfg settings = settings_of(app, *TRY(wall_argument(args)));
  const auto channels = list_channels(app);
  const uint64_t ch = channels.empty() ? 0 : std::min<uint64_t>(settings.channel, channels.size() - 1);
  const EngineSnapshotPtr engine = app.engine->latest();
  const auto screen = std::ranges::find(engine->channels, ch, &ChannelSnapshot::ch);
  const bool known = screen != engine->channels.end();
  const CastStatus cast = app.cast->status();

  Json::Object state{{"ch", ch}, {"config", record_to_json(settings)}, {"cues", describe_inputs(app)}};
  state["program"] = known ? describe_bus(screen->program) : Json();
  state["preview"] = known ? describe_bus(screen->preview) : Json();
  state["pvwId"] = state["preview"]["cue"]["id"];
  Json::Array seen;
  for (const Uuid& id : seen_by_audience(app, *engine)) seen.push_back(id.text());
  state["pgmIds"] = std::move(seen);
  const bool plays_film = known && screen->program && std::holds_alternative<RenderVideo>(screen->program->render);
  const auto time = plays_film ? get_video_time(format_program_label(screen->window)) : std::nullopt;
  state["video"] = time ? record_to_json(*time) : Json();
  Json::Array screens;
  for (size_t i = 0; i < channels.size(); ++i) {
    const std::string name = get_output_settings(*channels[i]).name;
    screens.push_back(name.empty() ? std::to_string(i + 1) : name);
  }
  state["screens"] = std::move(screens);
  state["cast"] = Json::Object{{"ndi", summarize(cast.outputs, "ndi")},
                               {"rec", summarize(cast.outputs, "record")},
                               {"stream", summarize(cast.outputs, "stream")}};
  state["levels"] = describe_levels(app);
  state["language"] = app.shared->settings.lock()->language;
  return Json(std::move(state));
}

Result<CommandAnswer> get_wall(App& app, const CommandArgs& args) {
  const Wall& wall = *TRY(wall_argument(args));
  Json::Array monitors;
  for (const MonitorInfo& monitor : list_monitors()) {
    monitors.push_back(Json::Object{{"device", monitor.device},
                                    {"h", monitor.rect.h},
                                    {"n", monitors.size() + 1},
                                    {"primary", monitor.primary},
                                    {"w", monitor.rect.w}});
  }
  return Json(Json::Object{{"castUse", false}, {"config", record_to_json(settings_of(app, wall))}, {"monitors", monitors}});
}

Result<CommandAnswer> set_wall(App& app, const CommandArgs& args) {
  const Wall* wall = TRY(wall_argument(args));
  const auto config = TRY(args.get<MultiviewCfg>("config"));
  return Rest{[&app, wall, config]() -> Result<CommandAnswer> {
    change_wall(app, *wall, [&](MultiviewCfg& settings) { settings = config; });
    return Json();
  }, "multiview"};
}

WallPlace place_as_window(const MultiviewCfg& settings, const std::vector<MonitorInfo>& monitors) {
  const auto primary = std::ranges::find_if(monitors, &MonitorInfo::primary);
  const Rect room = primary != monitors.end() ? primary->rect : Rect{0, 0, 1920, 1080};
  constexpr uint32_t most = 16384;
  Size size{1280, 720};
  if (settings.win_w >= 320 && settings.win_h >= 180) {
    size = {static_cast<int32_t>(std::min(settings.win_w, most)), static_cast<int32_t>(std::min(settings.win_h, most))};
  }
  Rect rect{room.x + (room.w - size.w) / 2, room.y + (room.h - size.h) / 2, size.w, size.h};
  // One that lay on a monitor that is gone would be out of reach.
  const auto in_reach = [&](const MonitorInfo& monitor) {
    return meet(monitor.rect, {settings.win_x + 40, settings.win_y, 80, 40});
  };
  if (settings.win_w >= 320 && std::ranges::any_of(monitors, in_reach)) {
    rect.x = settings.win_x;
    rect.y = settings.win_y;
  }
  return {rect, true};
}

Rect region_of(const MultiviewCfg& settings, const Rect& monitor) {
  if (!settings.region || settings.rw < 16 || settings.rh < 16) return monitor;
  const auto part = [](int32_t from, uint32_t length, int32_t whole) {
    const int32_t begin = std::clamp(from, 0, std::max(whole - 16, 0));
    return std::pair(begin, std::max(static_cast<int32_t>(std::min<uint32_t>(length, whole - begin)), 16));
  };
  const auto [x, w] = part(settings.rx, settings.rw, monitor.w);
  const auto [y, h] = part(settings.ry, settings.rh, monitor.h);
  return {monitor.x + x, monitor.y + y, w, h};
}

}  // namespace

std::optional<WallPlace> find_wall_place(const MultiviewCfg& settings, const std::vector<MonitorInfo>& monitors,
                                         std::optional<Rect> standing, const std::vector<std::string>& screens) {
  if (settings.mode == "window") return place_as_window(settings, monitors);
  if (settings.mode != "fullscreen") return {};
  const auto first = [&](auto fits) { return std::ranges::find_if(monitors, fits); };
  auto chosen = monitors.end();
  if (!settings.monitor.empty()) {
    chosen = first([&](const MonitorInfo& monitor) { return monitor.device == settings.monitor; });
  } else {
    if (standing) {
      const int32_t x = standing->x + standing->w / 2, y = standing->y + standing->h / 2;
      chosen = first([&](const MonitorInfo& monitor) { return contains(monitor.rect, x, y); });
    }
    if (chosen == monitors.end()) {
      chosen = first([&](const MonitorInfo& monitor) {
        return !monitor.primary && std::ranges::find(screens, monitor.device) == screens.end();
      });
    }
    if (chosen == monitors.end()) chosen = first([](const MonitorInfo& monitor) { return monitor.primary; });
  }
  if (chosen == monitors.end()) return {};
  return WallPlace{region_of(settings, chosen->rect), false};
}

void start_multiviews(App& app) {
  start_detached("zuno-multiview", [&app] {
    wait_for_initial_outputs();
    std::vector<MonitorInfo> known;
    while (!app.exiting) {
      if (auto monitors = list_monitors(); monitors != known) {
        known = std::move(monitors);
        for (const Wall& wall : walls) {
          if (settings_of(app, wall).mode != "off") guarded("placing a multiview", [&] { apply_wall(app, wall); });
        }
      }
      std::this_thread::sleep_for(std::chrono::seconds(1));
    }
  });
}

void switch_multiview_off(App& app, std::string_view label) {
  const auto wall = std::ranges::find(walls, label, &Wall::label);
  if (wall == walls.end()) return;
  start_detached("zuno-multiview-off", [&app, wall] {
    change_wall(app, *wall, [](MultiviewCfg& settings) { settings.mode = "off"; });
  });
}

void add_multiview_commands(App& app) {
  const auto add = command_adder(app);
  add("multiview_state", describe_wall, Route::Blocking);
  add("multiview_get", get_wall);
  add("multiview_set", set_wall);
}

}  // namespace zuno
