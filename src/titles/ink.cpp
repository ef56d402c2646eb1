/*
 * Keeps one pen for all screens and, for each screen, how many strokes its overlay page has
 * reported. Commands and key functions change the pen under a lock; afterwards the overlay pages
 * and the console are told the new state and the output windows are arranged. The strokes
 * themselves live in the pages: undo, clear and pointer moves are only messages to the active one,
 * and the count here changes when a page reports back. Each state published by the engine is
 * compared with the position a drawing was made on, which decides whether the page is told to
 * clear.
 */
#include "titles/ink.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

#include "base/record_table.h"
#include "engine/requests.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/output_windows.h"
#include "output/window_order.h"
#include "state/events.h"

namespace zuno {

namespace {

// What Program shows: which input, and which page of it.
struct Position {
  Uuid cue;
  uint32_t item = 0;
  std::vector<std::string> pages = {};  // of the documents in a picture of several layers
  bool operator==(const Position&) const = default;
};

struct Drawing {
  // What the page last reported; 0 also after it has opened anew.
  uint64_t strokes = 0;
  std::optional<Position> drawn_on;  // none: on an empty Program
};

// Both parts stand under one lock, so a reader sees the pen and the strokes of the same moment.
struct Pen {
  InkState state;
  std::map<ScreenId, Drawing> drawings;
};

// Made at the first call and never destroyed, so a thread that still runs at exit finds it intact.
Guarded<Pen>& pen() {
  static auto& one = *new Guarded<Pen>;
  return one;
}

// Gives nothing both for a window without a channel and for an empty Program. Two positions are
// equal only if input, item and layer pages all agree, so going from item 2 to item 3 of the same
// input counts as a change.
std::optional<Position> program_position(const EngineSnapshot& state, ScreenId window) {
  const auto channel = std::ranges::find(state.channels, window, &ChannelSnapshot::window);
  if (channel == state.channels.end() || !channel->program) return {};
  Position position{channel->program->cue->id, channel->program->info.item_index};
  if (const auto* layers = std::get_if<RenderMulti>(&channel->program->render)) {
    for (const MultiItem& layer : layers->items) {
      // Photos that go on by themselves beside a page leave its marks alone.
      const auto* page = std::get_if<RenderImage>(&layer.render);
      if (page && page->path.starts_with("zupage:")) position.pages.push_back(page->path);
    }
  }
  return position;
}

void tell_page(const OutputChannel& channel, Json message) {
  emit_event(window_label("overlay", channel), "ink", message.dump());
}

// Only the active screen takes the pen.
Json state_for(const OutputChannel& channel, InkState state) {
  state.on = state.on && channel.active;
  return record_to_json(state);
}

void tell_pen(const OutputChannel& channel) {
  // The number is drawn before the state is read. Whoever changes the pen tells it afterwards,
  // with a later number, so the message with the highest number cannot lack that change.
  const uint64_t number = next_state_number();  // a key and the console may change the pen at once
  const Json message = Json::Object{{"op", "state"}, {"state", state_for(channel, get_ink_state())}};
  emit_state(window_label("overlay", channel), "ink", number, message.dump(), "ink-state");
}

void tell_active(App& app, Json message) {
  if (const ChannelPtr channel = get_channel(app, app.active_channel)) tell_page(*channel, std::move(message));
}

// Keys, panels and the console press at once: each change begins with what the one before it has left.
template <class Change>
void change_ink_state(App& app, Change change) {
  bool on = false;
  {
    // Held for the change alone: tell_pen below takes the same lock again through get_ink_state.
    auto held = pen().lock();
    change(held->state);
    on = held->state.on;
  }
  for (const ChannelPtr& channel : list_channels(app)) {
    if (channel->active && on) hurry_extra_windows(*channel, "overlay");
    tell_pen(*channel);
    arrange_output_windows(*channel);
  }
  const uint64_t number = next_state_number();
  emit_state("main", "ink-state", number, record_to_text(get_ink_state()));
}

// Finds the screen whose overlay page sent a command. Null means that the sender is no overlay
// page, which is how ink_get tells the console from a page.
ChannelPtr channel_of_page(App& app, std::string_view label) {
  for (const ChannelPtr& channel : list_channels(app)) {
    if (window_label("overlay", *channel) == label) return channel;
  }
  return nullptr;
}

void note_strokes(OutputChannel& channel, uint64_t strokes) {
  // Where Program stands is asked without the lock: the engine's listener takes it while it tells us.
  const auto now = program_position(*channel.app.engine->latest(), channel.window_number);
  {
    auto held = pen().lock();
    Drawing& drawing = held->drawings[channel.window_number];
    const bool had = drawing.strokes > 0;
    drawing.strokes = strokes;
    // Only the first stroke notes the position. Going from 0 to 1 sets it, from 1 to 2 leaves it,
    // so a drawing belongs to the picture it was begun on.
    if (!had && strokes > 0) drawing.drawn_on = now;
    // Windows need arranging only when a drawing appears or vanishes: 0 to 3 and 3 to 0 go on, 3
    // to 5 ends here.
    if (had == (strokes > 0)) return;
  }
  arrange_output_windows(channel);
}

// Drawn on an empty Program it stays when something comes, and goes with the next change.
void clear_after_change(App& app, const EngineSnapshot& now) {
  for (const ChannelPtr& channel : list_channels(app)) {
    const auto position = program_position(now, channel->window_number);
    {
      auto held = pen().lock();
      const auto found = held->drawings.find(channel->window_number);
      if (!held->state.auto_clear || found == held->drawings.end() || found->second.strokes == 0) continue;
      std::optional<Position>& drawn_on = found->second.drawn_on;
      // Begun on an empty Program, input A arrives: A is noted and the drawing stays. When B
      // follows, A and B differ and the page is told to clear.
      if (!drawn_on) drawn_on = position;
      if (drawn_on == position) continue;
    }
    // Sent after the lock is released. The count is not set to 0 here; that happens when the page
    // reports its strokes.
    tell_page(*channel, Json::Object{{"op", "clear"}});
  }
}

Result<CommandAnswer> ink_set(App& app, const CommandArgs& args) {
  // Replaces the whole pen, not single fields. The answer is read again afterwards, so it may
  // already hold a change made by someone else in between.
  apply_ink_state(app, TRY(args.get<InkState>("state")));
  return record_to_json(get_ink_state());
}

Result<CommandAnswer> ink_cmd(App& app, const CommandArgs& args) {
  TRY(run_ink_command(app, TRY(args.get<std::string>("cmd"))));
  return Json();
}

Result<CommandAnswer> ink_ptr(App& app, const CommandArgs& args) {
  const auto kind = TRY(args.get<std::string>("kind"));
  const auto x = TRY(args.get<float>("x")), y = TRY(args.get<float>("y"));
  send_ink_pointer(app, kind, x, y);
  return Json();
}

Result<CommandAnswer> ink_report(App& app, const CommandArgs& args) {
  const auto strokes = TRY(args.get<uint64_t>("strokes"));
  // A report from a sender that is no overlay page is dropped without an error.
  if (const ChannelPtr channel = channel_of_page(app, args.sender())) note_strokes(*channel, strokes);
  return Json();
}

// An overlay page has opened, empty, and asks for the pen; so does the console.
Result<CommandAnswer> ink_get(App& app, const CommandArgs& args) {
  const ChannelPtr channel = channel_of_page(app, args.sender());
  if (!channel) return record_to_json(get_ink_state());
  // The strokes an earlier page reported are gone with it; left standing, the old count would keep
  // the ink active for this screen.
  note_strokes(*channel, 0);
  return state_for(*channel, get_ink_state());
}

// The functions of keys and remote controls.
Result<> ink_function(App& app, const FunctionCall& call) {
  if (call.op == "penundo") return run_ink_command(app, "undo");
  if (call.op == "penclear") return run_ink_command(app, "clear");
  // The change runs under the lock, so two presses of a toggle at once count as two and end where
  // they began.
  change_ink_state(app, [&](InkState& state) {
    if (call.op == "pen") {
      state.on = !state.on;
      // Without this, Pen would switch the laser on again if that was the last tool. A marker
      // stays a marker.
      if (state.on && state.tool == "laser") state.tool = "pen";
    } else if (call.op == "laser") {
      // With the pen on, Laser changes the tool and stays on; pressed again it switches off. From
      // off it switches on, whatever the tool was.
      state.on = !(state.on && state.tool == "laser");
      if (state.on) state.tool = "laser";
    } else {
      // PenOn gives true; what else gets here, such as PenOff, gives false.
      state.on = call.op == "penon";
    }
  });
  return {};
}

}  // namespace

const JsonShape& json_shape(const InkState*) {
  static const RecordTable<InkState> table("InkState", {
      field<&InkState::on>("on"),
      field<&InkState::tool>("tool"),
      field<&InkState::color>("color"),
      field<&InkState::width>("width"),
      field<&InkState::auto_clear>("autoClear"),
  });
  return table;
}

InkState get_ink_state() { return pen().lock()->state; }

void apply_ink_state(App& app, InkState state) {
  change_ink_state(app, [&](InkState& now) { now = std::move(state); });
}

Result<> run_ink_command(App& app, std::string_view command) {
  // The command goes to the page as its "op", beside "state" and "ptr", so only these two words
  // may pass.
  if (command != "undo" && command != "clear") return fail("unknown ink command");
  tell_active(app, Json::Object{{"op", command}});
  return {};
}

void send_ink_pointer(App& app, std::string_view kind, float x, float y) {
  if (get_ink_state().on) tell_active(app, Json::Object{{"op", "ptr"}, {"kind", kind}, {"x", x}, {"y", y}});
}

// Strokes count for every screen here, not just the active one, and also while the pen is off.
bool is_ink_active() {
  auto held = pen().lock();
  return held->state.on || std::ranges::any_of(held->drawings, [](const auto& each) { return each.second.strokes > 0; });
}

uint64_t ink_strokes(App& app) {
  const ChannelPtr channel = get_channel(app, app.active_channel);
  auto held = pen().lock();
  // Without an active channel the search is skipped and the answer is 0, as for a screen nobody
  // has drawn on.
  const auto found = channel ? held->drawings.find(channel->window_number) : held->drawings.end();
  return found == held->drawings.end() ? 0 : found->second.strokes;
}

void add_ink_commands(App& app) {
  const auto add = command_adder(app);
  add("ink_set", ink_set);
  add("ink_get", ink_get);
  add("ink_cmd", ink_cmd);
  add("ink_ptr", ink_ptr);
  add("ink_report", ink_report);
  const auto add_function = function_adder(app);
  for (std::string_view name : {"Pen", "PenOn", "PenOff", "Laser", "PenClear", "PenUndo"}) add_function(name, ink_function);

  // The rule of is_ink_active for a single screen: the pen counts only on the active one, strokes
  // on their own.
  set_ink_test([](const OutputChannel& channel) {
    auto held = pen().lock();
    const auto drawing = held->drawings.find(channel.window_number);
    return (held->state.on && channel.active) || (drawing != held->drawings.end() && drawing->second.strokes > 0);
  });
  // state_for depends on which screen is active, so a page must hear of the pen again when that
  // changes, though the pen itself has not.
  on_active_changed([](OutputChannel& channel) { tell_pen(channel); });
}

void add_ink_services(App& app, EngineServices& services) {
  services.published.push_back([&app](const auto&, const EngineSnapshotPtr& now) { clear_after_change(app, *now); });
}

}  // namespace zuno
