#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <set>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "engine/requests.h"
#include "media/pdf_planning.h"
#include "output/arrange.h"
#include "output/change_input.h"
#include "output/channel_management.h"
#include "output/geometry.h"
#include "output/output_capture.h"
#include "output/program_monitor.h"
#include "output/status.h"
#include "output/web_pages.h"
#include "platform/monitors.h"
#include "platform/screen_share.h"
#include "platform/web_window.h"

// The screens: what each shows, where it lies, and the console's small live picture of it.

namespace zuno {

namespace {

Result<CommandAnswer> set_screen_source(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto source = TRY(args.get<ScreenSource>("source"));
  const auto id = TRY(args.get<std::optional<Uuid>>("cueId"));
  const auto index = TRY(args.get<std::optional<uint32_t>>("index"));
  CuePtr cue;
  if (source == ScreenSource::Input) {
    if (!id) return fail(tr("choose an input", "chọn một input"));
    cue = app.shared->find_cue(*id);
    if (!cue) return std::unexpected(cue_not_found());
  }
  app.engine->send(request::SetScreenSource{cue, screen_at(app, ch), index.value_or(cue ? cue->start_index : 1), source});
  return Json();
}

Result<CommandAnswer> program_frame(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto width = TRY(args.get<std::optional<uint32_t>>("w"));
  const auto height = TRY(args.get<std::optional<uint32_t>>("h"));
  const auto channels = list_channels(app);
  if (std::getenv("ZUNO_NO_PANE_CAPTURE") || ch >= channels.size()) return Bytes();
  // In the input view somebody looks closely; everywhere else the picture is small.
  const Size most = args.sender() == "inputview" ? Size{1920, 1080} : Size{1280, 720};
  const auto limited = [](uint32_t wanted, int32_t least, int32_t limit) {
    return static_cast<int32_t>(std::clamp<uint32_t>(wanted, least, limit));
  };
  auto picture = capture_output_jpeg(*channels[ch], limited(width.value_or(480), 64, most.w),
                                     limited(height.value_or(270), 36, most.h));
  return picture ? std::move(*picture) : Bytes();
}

Result<Rect> rect_argument(const CommandArgs& args) {
  Rect rect;
  rect.x = TRY(args.get<int32_t>("x"));
  rect.y = TRY(args.get<int32_t>("y"));
  rect.w = TRY(args.get<int32_t>("w"));
  rect.h = TRY(args.get<int32_t>("h"));
  return rect;
}

// Stores a tile's place in the channel; false when it lies there already.
bool store_tile(OutputChannel& channel, std::optional<Rect> ChannelState::*tile, Rect rect) {
  auto state = channel.state.lock();
  return std::exchange((*state).*tile, rect) != rect;
}

bool lies_in_console_tile(OutputChannel& channel) { return belongs_in_tile(*channel.state.lock()); }

// These screens have pictures of another size now. Looks at the documents' files, which may lie on a slow drive.
Rest draw_pages_again(App& app, std::vector<ScreenId> resized, std::function<CommandAnswer()> answer) {
  const auto draw = [&app, resized = std::move(resized), answer = std::move(answer)]() -> Result<CommandAnswer> {
    replan_pdf_prerender(app);
    for (ScreenId screen : resized) app.engine->send(request::RefreshProgram{screen});
    return answer();  // as things are by now
  };
  return {draw, "documents"};
}

Result<CommandAnswer> set_preview_anchor(App& app, const CommandArgs& args) {
  const Rect tile = TRY(rect_argument(args));
  for (const auto& channel : list_channels(app)) {
    if (store_tile(*channel, &ChannelState::preview_tile, tile)) arrange_output_windows(*channel);
  }
  return Json();
}

Result<CommandAnswer> set_program_anchor(App& app, const CommandArgs& args) {
  const Rect tile = TRY(rect_argument(args));
  const auto sequence = TRY(args.get<std::optional<uint64_t>>("seq"));
  const bool marked = TRY(args.get<std::optional<bool>>("marked")).value_or(false);
  static std::atomic<uint64_t> latest{0};
  // Measured earlier than the place that the tile has now. A much smaller number is of a new page, after the computer's
  // clock was set back.
  constexpr uint64_t one_minute = 60'000'000;
  if (sequence && *sequence < latest && latest - *sequence < one_minute) return Json();
  if (sequence) latest = *sequence;
  set_program_tile_marked(marked);
  tell_console_of_monitor();

  const auto channels = list_channels(app);
  std::vector<Size> before;
  for (const auto& channel : channels) before.push_back(compute_output_size(*channel));
  for (const auto& channel : channels) {
    const bool moved = store_tile(*channel, &ChannelState::program_tile, tile);
    if (channel->active || (moved && lies_in_console_tile(*channel))) arrange_output_windows(*channel);
    if (moved && lies_in_console_tile(*channel)) emit_output_status(*channel);
  }
  // Out of sight (a dialog is open) is no new size to draw pages for.
  if (tile.x < -29999) return Json();
  std::vector<ScreenId> resized;
  for (size_t i = 0; i < channels.size(); ++i) {
    if (compute_output_size(*channels[i]) != before[i]) resized.push_back(channels[i]->window_number);
  }
  if (resized.empty()) return Json();
  return draw_pages_again(app, std::move(resized), [] { return Json(); });
}

Result<CommandAnswer> set_web_url(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto id = TRY(args.get<Uuid>("cue"));
  std::string url(trimmed(TRY(args.get<std::string>("url"))));
  std::error_code ignored;
  const bool is_file = std::filesystem::is_regular_file(std::filesystem::path(url), ignored);
  if (!url.contains("://") && !is_file) url.insert(0, "https://");
  const CuePtr before = TRY(change_input(app, id, [&](Cue& cue) -> Result<> {
    if (cue.kind != SourceKind::WebPage) return std::unexpected(cue_not_found());
    cue.source = url;
    return {};
  }));
  // The Previews that hold it have opened the new address already.
  const ScreenId screen = screen_at(app, ch);
  const auto shown = app.engine->query(screen);
  const bool is_there = before->source != url && shown && shown->preview && shown->preview->cue->id == id;
  if (const CuePtr cue = app.shared->find_cue(id); cue && !is_there) app.engine->send(request::LoadPreview{cue, {}, screen});
  return Json();
}

// What the console gets of the screens after every change of them.
JsonText statuses(App& app) { return JsonText{record_to_text(collect_output_statuses(app))}; }

Result<CommandAnswer> set_output(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto settings = TRY(args.get<OutputSettings>("settings"));
  const bool offered = TRY(args.get<std::optional<bool>>("offered")).value_or(false);  // the console has found the monitor
  const auto channels = list_channels(app);
  if (ch >= channels.size()) return fail(tr("no such screen", "không có màn chiếu này"));
  const auto& channel = channels[ch];
  const Size before = compute_output_size(*channel);
  {
    auto show = app.shared->show.lock();
    if (ch < show->outputs.size()) show->outputs[ch] = settings;
  }
  app.shared->autosave_and_emit_show();  // first: the screen's page asks for a new stinger at once, and only once
  apply_output_settings(*channel, settings, offered ? MonitorChoice::Programs : MonitorChoice::Operators);
  outputs_changed(app);
  if (compute_output_size(*channel) == before) return statuses(app);
  return draw_pages_again(app, {channel->window_number}, [&app] { return statuses(app); });
}

// "Screen 3" for the third one, or the first free number: the operator tells them apart by nothing else.
std::string free_screen_name(const std::vector<OutputSettings>& screens) {
  for (size_t number = screens.size() + 1, tried = 0;; number = ++tried) {
    std::string name = trf("Screen {}", "Màn {}", number);
    if (std::ranges::find(screens, name, &OutputSettings::name) == screens.end()) return name;
  }
}

Result<CommandAnswer> add_output(App& app, const CommandArgs&) {
  std::vector<OutputSettings> outputs;
  {
    auto show = app.shared->show.lock();
    OutputSettings added;
    added.name = free_screen_name(show->outputs);
    show->outputs.push_back(std::move(added));
    outputs = show->outputs;
  }
  TRY(match_output_channels(app, outputs));
  app.shared->autosave_and_emit_show();
  return statuses(app);
}

Result<CommandAnswer> release_outputs(App& app, const CommandArgs& args) {
  const auto on = TRY(args.get<bool>("on"));
  for (const auto& channel : list_channels(app)) set_output_released(*channel, on);
  outputs_changed(app);
  log_message(LogLevel::Info, "zuno",
              on ? tr("Fullscreen OFF: output windows removed from the screens",
                      "Tắt Fullscreen: gỡ cửa sổ đầu ra khỏi màn hình")
                 : tr("Fullscreen ON: output back on the screens", "Bật Fullscreen: đầu ra hiện lại trên màn chiếu"));
  emit_outputs(app);
  return Json(on);
}

// What a screen-capture input can capture: the other screens, the monitors, the windows of other programs.
Json list_screen_sources(App& app) {
  Json::Array sources;
  auto add = [&](std::string url, std::string name) {
    sources.push_back(Json::Object{{"url", std::move(url)}, {"name", std::move(name)}});
  };
  size_t number = 0;
  for (const auto& channel : list_channels(app)) {
    std::string name = get_output_settings(*channel).name;
    ++number;
    if (is_blank(name)) name = fmt::format("Screen {}", number);
    add(fmt::format("desk://output/{}", number), fmt::format("Mix · {} (Program)", name));
  }
  number = 0;
  for (const MonitorInfo& monitor : list_monitors()) {
    ++number;
    add(fmt::format("desk://monitor/{}", number), fmt::format("Screen {} · {}×{}{}", number, monitor.rect.w,
                                                              monitor.rect.h, monitor.primary ? " · primary" : ""));
  }
  std::set<std::string> seen;
  for (const CapturableWindow& window : list_capturable_windows()) {
    if (seen.insert(window.title).second) add("desk://window/" + window.title, window.title);
  }
  // The desktop shows these to nobody until its user has chosen one; the operator gives it its name.
  if (must_screens_be_shared()) {
    add("desk://window/", std::string(tr("Window of another program…", "Cửa sổ của chương trình khác…")));
  }
  return sources;
}

// An ordinary window in which the operator signs in; its sign-in serves the pages on the outputs.
Result<CommandAnswer> open_canva_preview(const CommandArgs& args) {
  const auto url = TRY(args.get<std::string>("url"));
  TRY(check_web_address(url));
  if (has_web_window("canva-preview")) {
    navigate("canva-preview", url);
    bring_to_front(native_window("canva-preview"));
    return Json();
  }
  TRY(create_web_window({.label = "canva-preview",
                         .page = url,
                         .title = std::string(tr("Canva - preview / sign in (not an output)",
                                                 "Canva - xem trước / đăng nhập (không phải đầu ra)")),
                         .rect = Rect{120, 80, 1100, 700}}));
  set_page_muted("canva-preview", true);  // what our pages play is heard in the hall
  return Json();
}

}  // namespace

void add_screen_commands(App& app) {
  const auto add = command_adder(app);
  add("set_screen_source", set_screen_source);
  add("program_frame", program_frame, Route::Blocking);
  add("set_preview_anchor", set_preview_anchor);
  add("set_program_anchor", set_program_anchor);
  add("set_web_url", set_web_url);
  add("set_output", set_output);
  add("add_output", add_output);
  add("set_outputs_released", release_outputs);
  add("screen_sources", [](App& app, const CommandArgs&) -> Result<CommandAnswer> { return list_screen_sources(app); },
      Route::Blocking);
  add("open_canva_preview",
      [](App&, const CommandArgs& args) -> Result<CommandAnswer> { return open_canva_preview(args); }, Route::Blocking);
  add("remove_output", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    TRY(remove_output_channel(app, TRY(args.get<uint64_t>("ch"))));
    return statuses(app);
  });
  add("set_active_channel", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    set_active_channel(app, TRY(args.get<uint64_t>("ch")));
    return Json();
  });
  add("set_swap", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto on = TRY(args.get<bool>("on"));
    app.shared->settings.lock()->swap_on_take = on;
    app.shared->save_settings();
    return Json();
  });
  add("web_nav", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    auto channel = get_channel(app, TRY(args.get<uint64_t>("ch")));
    const auto preview = TRY(args.get<bool>("preview"));
    TRY(navigate_web_page(*channel, preview, TRY(args.get<std::string>("action"))));
    return Json();
  });
}

}  // namespace zuno
