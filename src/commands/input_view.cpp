/*
 * Shows one input large in a window of its own and describes to the page in it what to draw.
 * Opening stores the input's identifier in `open_input`, tells the page and shows the window on
 * the UI thread; closing clears the identifier and hides the window, which is kept for the next
 * time. The request for data ends in `describe_view`, which looks for the input on the buses of
 * the engine's latest snapshot and describes the playing picture, or else the cue at rest.
 */
#include "commands/input_view.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <thread>

#include "base/log.h"
#include "base/thread.h"
#include "commands/commands.h"
#include "engine/requests.h"
#include "live/live_inputs.h"
#include "media/pdf_renderer.h"
#include "media/thumbnails.h"
#include "media/video_copies.h"
#include "model/layers.h"
#include "output/output_windows.h"
#include "output/overlays.h"
#include "platform/file_scope.h"
#include "platform/monitors.h"
#include "platform/web_window.h"
#include "state/events.h"

namespace zuno {

namespace {

constexpr std::string_view view_window = "inputview";

// What is open now: a page that loads later than the operator clicks asks for it.
Guarded<std::optional<Uuid>>& open_input() {
  // Allocated once and never destroyed, so a detached thread or a UI task can still use it while
  // static objects are being taken down at exit.
  static auto& only = *new Guarded<std::optional<Uuid>>;
  return only;
}

void tell_page() {
  // The number is taken before the input is read. As `open_view` stores its input before it calls
  // this, the message with the highest number carries the input stored last.
  const uint64_t number = next_state_number();
  if (const auto id = open_input().copy()) emit_state(view_window, "inputview", number, Json(id->text()).dump());
}

// The monitor on which the console stands.
Rect console_monitor() {
  // The monitor that holds the centre of the console's window wins. The right and lower edges are
  // exclusive, so a centre on the border of two monitors belongs to just one. Without a match it
  // is the primary monitor, then 1920 x 1080 at the origin.
  const auto monitors = list_monitors();
  if (const auto console = web_window_rect("main")) {
    const int32_t x = console->x + console->w / 2, y = console->y + console->h / 2;
    for (const MonitorInfo& monitor : monitors) {
      const Rect& rect = monitor.rect;
      if (x >= rect.x && x < rect.x + rect.w && y >= rect.y && y < rect.y + rect.h) return rect;
    }
  }
  const auto primary = std::ranges::find_if(monitors, &MonitorInfo::primary);
  return primary != monitors.end() ? primary->rect : Rect{0, 0, 1920, 1080};
}

void create_window() {
  wait_for_initial_outputs();
  // The test has to be made under the lock: the start-up thread and the first click may both get
  // here, and the second then finds the window made.
  std::lock_guard held(window_creation_lock());
  if (has_web_window(view_window)) return;
  WebWindowOptions options;
  options.label = view_window;
  options.page = "inputview.html";
  options.title = "Zuno Input";
  options.rect = input_view_rect(console_monitor());
  options.visible = options.frame = false;
  options.always_on_top = true;
  if (const auto created = create_web_window(options); !created) {
    log_warn("zuno::inputview", "input view window: {}", created.error().full());
    return;
  }
  set_page_muted(view_window, true);  // what our pages play is in the recording
}

Result<CommandAnswer> open_view(const Uuid& id) {
  if (!has_web_window(view_window)) create_window();
  // `create_window` only logs a failure, so a second look tells whether there is a window.
  if (!has_web_window(view_window)) return fail("input view");
  *open_input().lock() = id;
  tell_page();
  run_on_ui([rect = input_view_rect(console_monitor())] {
    set_web_window_rect(view_window, rect);
    show_web_window(view_window);
    const WindowId window = native_window(view_window);
    place_window(window, rect, Placement::Topmost);
    bring_to_front(window);
  });
  return Json();
}

Result<CommandAnswer> close_view() {
  // Closing twice does nothing, so the main window isn't brought to the front again.
  if (!open_input().lock()->has_value()) return Json();
  open_input().lock()->reset();
  run_on_ui([] {
    hide_web_window(view_window);
    bring_to_front(native_window("main"));  // the show's keys work there
  });
  return Json();
}

// --- what the view draws

struct Showing {
  std::string_view bus;  // "pgm", "pvw"
  const BusState* state = nullptr;
};

// Where the screen that the console works on shows the input; Program counts before Preview, unless a bus is named.
Showing find_showing(const EngineSnapshot& engine, uint64_t ch, const Uuid& cue, const std::optional<std::string>& bus) {
  const auto screen = std::ranges::find(engine.channels, ch, &ChannelSnapshot::ch);
  if (screen == engine.channels.end()) return {};
  // The returned `state` points into `engine`, so the caller must hold the snapshot while using
  // it.
  for (const auto& [name, state] : {std::pair("pgm", &screen->program), {"pvw", &screen->preview}}) {
    if (bus && *bus != name) continue;
    if (*state && (*state)->cue && (*state)->cue->id == cue) return {name, &**state};
  }
  return {};
}

RenderSpec image_or_none(const std::optional<std::string>& path) {
  return path ? RenderSpec(RenderImage{*path, {}}) : RenderSpec(RenderNone{});
}

struct OpenDocument {
  std::mutex lock;
  std::string path;
  std::unique_ptr<PdfView> view;
};

// The page with which a document begins, drawn to be read: its thumbnail is too small for that. None until it is there:
// whoever asks again gets it. The document that was looked at last stays open.
std::optional<RenderSpec> find_page(const Cue& cue) {
  static auto& last = *new OpenDocument;
  std::unique_lock held(last.lock);
  if (last.path != cue.source || !last.view || last.view->outdated()) {
    held.unlock();  // this one's drive may have gone away
    auto opened = pdf_renderer().open_view(cue.source);
    if (!opened) return std::nullopt;
    held.lock();
    // Another thread may have put its document here in the meantime; storing both again makes path
    // and view fit this cue.
    last.path = cue.source;
    last.view = std::move(*opened);
  }
  constexpr Size size{1920, 1080};
  // Pages count from 1: in a document of 5 pages, 0 becomes 1 and 12 becomes 5. The inner `max`
  // keeps the upper limit from falling below the lower one when there are no pages.
  const uint32_t page = std::clamp(cue.start_index, 1u, std::max(last.view->page_count(), 1u));
  last.view->keep_page(page, size);
  const PdfPageState state = last.view->page_state(page, size);
  if (state == PdfPageState::Ready) return RenderImage{last.view->page_address(page, size), {}};
  // Asked for only when missing; in the other states the caller just gets none for now.
  if (state == PdfPageState::Missing) last.view->want_page(page, size, PdfPriority::Preview);
  return std::nullopt;
}

// The cue's own picture while nobody plays it.
RenderSpec picture_at_rest(App& app, const Cue& cue) {
  if (cue.kind == SourceKind::Pdf) {
    if (auto page = find_page(cue)) return std::move(*page);
  }
  const bool is_web_page = cue.kind == SourceKind::WebPage && !cue.title;  // it may be slow, or do something when it opens
  // An error and a missing picture are treated alike: both lead to the thumbnail, or to nothing if
  // there is none either.
  auto picture = is_web_page ? std::nullopt : find_picture_for_pages(app, cue).value_or(std::nullopt);
  return picture ? std::move(*picture) : image_or_none(list_cue_thumbnails(cue));
}

RenderSpec describe_at_rest(App& app, const Cue& cue) {
  // A multi view has layers and no source, so only its layers are listed; another input with
  // layers gets its own picture as the first item.
  const bool is_multi_view = cue.layers && cue.source.empty();
  if (!is_multi_view && !has_input_layers(cue)) return picture_at_rest(app, cue);
  const auto show = app.shared->cues();
  RenderMulti multi;
  if (!is_multi_view) multi.items.push_back({picture_at_rest(app, cue), cue.layout.value_or(InputLayout{})});
  for (const ResolvedLayer& layer : is_multi_view ? resolve_multi_layers(show, cue) : resolve_input_layers(show, cue)) {
    multi.items.push_back({picture_at_rest(app, *layer.cue), layer.layout});
  }
  return multi;
}

// A slide show or a web page that plays has a window of its own; here the picture of its current page stands for it.
RenderSpec describe_playing(App& app, const BusState& bus) {
  if (bus.cue->title) return picture_at_rest(app, *bus.cue);
  const bool has_own_window = std::holds_alternative<RenderNone>(bus.render) ||
                              std::holds_alternative<RenderNative>(bus.render) ||
                              std::holds_alternative<RenderBrowser>(bus.render);
  if (!has_own_window) return bus.render;
  // `item_index` counts from 1, and 0 is taken as 1: item 3 has the thumbnail at index 2, and an
  // index past the list falls back on the cue's own thumbnail.
  const size_t page = std::max(1u, bus.info.item_index) - 1;
  return image_or_none(page < bus.info.thumbnails.size() ? std::optional(bus.info.thumbnails[page])
                                                         : list_cue_thumbnails(*bus.cue));
}

Result<CommandAnswer> describe_view(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<Uuid>("id"));
  const auto cues = app.shared->cues();
  const auto found = std::ranges::find(cues, id, &Cue::id);
  if (found == cues.end()) return fail("cue");
  const Cue& cue = **found;
  const uint64_t ch = TRY(args.get<std::optional<uint64_t>>("ch")).value_or(app.active_channel);
  // The snapshot is held to the end of the method because `showing` points into it; in the same
  // way `cues` keeps `cue` valid.
  const EngineSnapshotPtr engine = app.engine->latest();
  const Showing showing = find_showing(*engine, ch, id, TRY(args.get<std::optional<std::string>>("bus")));
  const auto thumb = list_cue_thumbnails(cue);
  const auto or_null = [](const auto& value) { return value ? Json(*value) : Json(); };

  Json::Object view{{"ch", ch}, {"cue", record_to_json(cue)}, {"number", found - cues.begin() + 1}};
  view["language"] = app.shared->settings.lock()->language;
  view["thumb"] = or_null(thumb);
  view["video"] = cue.kind == SourceKind::Video ? Json(resolve_playable_video(cue.source)) : Json();
  view["on"] = showing.state ? Json(std::string(showing.bus)) : Json();
  view["bus"] = Json();
  if (showing.state) {
    view["bus"] = Json::Object{{"info", record_to_json(showing.state->info)}, {"render", record_to_json(showing.state->render)}};
  }
  view["picture"] = record_to_json(showing.state ? describe_playing(app, *showing.state) : describe_at_rest(app, cue));
  view["layout"] = record_to_json(clone_input_layout(showing.state ? *showing.state->cue : cue));
  return Json(std::move(view));
}

}  // namespace

Rect input_view_rect(Rect monitor) {
  // On 1920 x 1080 the width gives 1690 x 951, one row more than the 950 allowed, so the height
  // leads: 1689 x 950 at 115, 65.
  constexpr double share = 0.88;
  const auto rounded = [](double length) { return static_cast<int32_t>(std::round(length)); };
  int32_t w = rounded(monitor.w * share), h = rounded(w * 9 / 16.0);
  if (h > static_cast<int32_t>(monitor.h * share)) {
    h = rounded(monitor.h * share);
    w = rounded(h * 16 / 9.0);
  }
  return {monitor.x + (monitor.w - w) / 2, monitor.y + (monitor.h - h) / 2, w, h};
}

void prepare_input_view(App& app) {
  start_detached("zuno-input-view", [&app] {
    std::this_thread::sleep_for(std::chrono::seconds(4));
    // An app that exits during the wait gets no window. If the operator is quicker, `open_view`
    // makes it and `create_window` finds it here.
    if (!app.exiting) create_window();
  });
}

void add_input_view_commands(App& app) {
  // In the order of the clicks, beside everything else: the first one may have to make the window.
  const std::string queue = "input view";
  const auto add = command_adder(app);
  add("input_view_open", [queue](App&, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto id = TRY(args.get<Uuid>("id"));
    return Rest{[id] { return open_view(id); }, queue};
  });
  add("input_view_close", [queue](App&, const CommandArgs&) -> Result<CommandAnswer> { return Rest{close_view, queue}; });
  add("input_view_ready", [](App&, const CommandArgs&) -> Result<CommandAnswer> {
    tell_page();
    return Json();
  });
  add("input_view_data", describe_view, Route::Blocking);
}

}  // namespace zuno
