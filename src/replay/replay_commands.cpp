/*
 * Takes the operator's requests for replays, as commands of the console and as named functions,
 * and leads both to the same calls for marking, playing, exporting and the buffer itself. A
 * console command is read completely before anything is done, so a malformed field changes
 * nothing; the work is then handed back as a closure, which answers with the replay state once it
 * has succeeded. A function has one text value, read as a speed, a number of seconds or an event.
 * The registration also reports what an exit would cut short, and makes the angles follow changes
 * of the show.
 */
#include "replay/replay_commands.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "replay/replay_angles.h"
#include "replay/replay_buffer.h"
#include "replay/replay_events.h"
#include "replay/replay_export.h"
#include "replay/replay_playback.h"
#include "state/app.h"
#include "state/exit_steps.h"
#include "state/running.h"

namespace zuno {

namespace {

// What the dialog sends with every button.
struct Wish {
  // An empty field was not sent. The usual value is chosen by each command, not here: a missing
  // `speed` means 0.5 for playing but 1 for an export.
  std::optional<uint32_t> id;
  std::optional<double> secs, speed;
  std::optional<bool> program, back;
  std::optional<uint64_t> angle;
  std::vector<std::string> inputs;
  AngleChoices angles;
};

// Reads pairs of event and angle, as in [[3,1],[4,0]]. Null gives no choices; a single bad pair
// refuses the whole list.
Result<AngleChoices> read_choices(const Json& list) {
  AngleChoices choices;
  if (list.is_null()) return choices;
  const Json::Array* pairs = list.as_array();
  if (!pairs) return fail("angles");
  for (const Json& pair : *pairs) {
    const Json::Array* two = pair.as_array();
    // Each step yields null when the one before did or the form is wrong, so the one test below
    // covers them all: [3] fails by its size, and so does a pair that is no list.
    const uint64_t* event = two && two->size() == 2 ? (*two)[0].as_unsigned() : nullptr;
    const uint64_t* angle = event ? (*two)[1].as_unsigned() : nullptr;
    // An event number too large is refused here, as the cast below would turn it into that of
    // another event.
    if (!angle || *event > UINT32_MAX) return fail("angles");
    choices.emplace_back(static_cast<uint32_t>(*event), *angle);
  }
  return choices;
}

Result<Wish> read_wish(const CommandArgs& args) {
  Wish wish;
  wish.id = TRY(args.get<std::optional<uint32_t>>("id"));
  wish.secs = TRY(args.get<std::optional<double>>("secs"));
  wish.speed = TRY(args.get<std::optional<double>>("speed"));
  wish.program = TRY(args.get<std::optional<bool>>("program"));
  wish.back = TRY(args.get<std::optional<bool>>("back"));
  wish.angle = TRY(args.get<std::optional<uint64_t>>("angle"));
  wish.inputs = TRY(args.get<std::optional<std::vector<std::string>>>("inputs")).value_or(std::vector<std::string>());
  wish.angles = TRY(read_choices(args.raw("angles")));
  return wish;
}

template <class Change>
void change_settings(App& app, Change change) {
  // The lock lasts for this statement only. follow_replay_settings copies the settings itself and
  // would otherwise wait for a lock that its own caller holds.
  change(*app.shared->settings.lock());
  app.shared->save_settings();
  follow_replay_settings(app);
  emit_replay_state(app);
}

// `seconds` is passed on for each kind, though the callers give a real length only with "last".
Result<> mark(App& app, std::string_view kind, double seconds) {
  TRY(mark_replay_event(app, kind, seconds));
  // An "in" only notes a beginning, so there is nothing to open yet.
  if (kind == "in") return {};
  // Having no screen is no failure here, since the event has been marked already.
  if (const auto screen = screen_of(app, FunctionCall())) open_replay(**screen);
  return {};
}

// Runs one command word. Words that can fail return the result of their call; the others fall
// through to the success at the end.
Result<> run_replay_cmd(const ChannelPtr& screen, std::string_view word, const Wish& wish) {
  App& app = screen->app;
  const bool program = wish.program.value_or(true), back = wish.back.value_or(true);
  const double speed = wish.speed.value_or(0.5);
  if (word == "in" || word == "out" || word == "last") return mark(app, word, wish.secs.value_or(8));
  if (word == "start" || word == "stop") return start_stop_replay(app, word == "start");
  if (word == "play") return play_replay(screen, {wish.id, wish.angle.value_or(0), speed, program, back});
  if (word == "angles") return play_replay_angles(screen, wish.id, speed, program, back);
  if (word == "all" || word == "highlights") {
    return play_replay_queue(screen, collect_replay_events(word == "highlights", wish.angles), speed, program, back);
  }
  if (word == "export") {
    // An optional without a value also differs from 0. So a missing id, like any other than 0,
    // exports the highlights, and id 0 exports all events.
    return export_replay_highlights(app, collect_replay_events(wish.id != 0u, wish.angles), wish.speed.value_or(1));
  }
  if (word == "star") {
    toggle_replay_star(app, wish.id);
  } else if (word == "delete") {
    delete_replay_event(app, wish.id.value_or(0));
    open_replay(*screen);
  } else if (word == "open") {
    open_replay(*screen, wish.id, wish.angle.value_or(0));
  } else if (word == "channel") {
    // Only the first entry of `inputs` counts for this word; "inputs" below takes the whole list.
    select_replay_channel(app, wish.inputs.empty() ? "A" : wish.inputs.front());
  } else if (word == "speed") {
    set_replay_speed(app, wish.speed.value_or(1));
  } else if (word == "secs") {
    const double secs = wish.secs.value_or(60);
    // NaN would pass through the clamp, and converting it to an integer is undefined, so what is
    // not finite becomes 60. Otherwise 5 gives 10 and 12.7 gives 12.
    const auto whole = static_cast<uint32_t>(std::isfinite(secs) ? std::clamp(secs, 10.0, 600.0) : 60);
    change_settings(app, [whole](AppSettings& settings) { settings.replay_secs = whole; });
  } else if (word == "inputs") {
    change_settings(app, [&](AppSettings& settings) { settings.replay_inputs = wish.inputs; });
  } else {
    return fail("unknown replay command");
  }
  return {};
}

Result<CommandAnswer> replay_cmd(App& app, const CommandArgs& args) {
  const auto word = TRY(args.get<std::string>("cmd"));
  const Wish wish = TRY(read_wish(args));
  // Settled now and not when the work gets its turn, so a switch of the console's screen in
  // between does not send the replay elsewhere. The closure copies all it needs, as the arguments
  // belong to the call.
  const ChannelPtr screen = TRY(screen_of(app, FunctionCall()));  // the one that the console works on
  // Cutting clips and starting the buffer take a moment. What the operator asks for next comes after them.
  return Rest{[&app, screen, word, wish]() -> Result<CommandAnswer> {
                if (auto done = run_replay_cmd(screen, word, wish); !done) return fail(done.error().full());
                return run_replay_get(app);
              },
              word == "speed" ? "replay speed" : "replay"};
}

// A value that is no number gives none, which is handed on as a missing id.
std::optional<uint32_t> event_number(const FunctionCall& call) {
  const auto number = read_unsigned(call.value);
  return number ? std::optional(static_cast<uint32_t>(*number)) : std::nullopt;
}

void add_replay_functions(App& app) {
  // Those that act on a screen, and those that don't.
  const auto play = [&app](std::string_view name, auto body) {
    // The screen is looked up at each call, not at registration; without one the function fails
    // before its body runs.
    app.functions.add(name, [&app, body](const FunctionCall& call) -> Result<> { return body(TRY(screen_of(app, call)), call); });
  };
  const auto add = function_adder(app);
  // Captured by value in the bodies below, which are stored and outlive this function.
  const auto speed = [](const FunctionCall& call) { return parse_replay_number(call.value, 0.5); };

  add("ReplayStartRecording", [](App& app, const FunctionCall&) { return start_stop_replay(app, true); });
  add("ReplayStopRecording", [](App& app, const FunctionCall&) { return start_stop_replay(app, false); });
  add("ReplayMarkIn", [](App& app, const FunctionCall&) { return mark(app, "in", 0); });
  add("ReplayMarkOut", [](App& app, const FunctionCall&) { return mark(app, "out", 0); });
  add("ReplayMarkLastSeconds", [](App& app, const FunctionCall& call) {
    return mark(app, "last", parse_replay_number(call.value, 8));
  });
  add("ReplayToggleHighlight", [](App& app, const FunctionCall& call) -> Result<> {
    toggle_replay_star(app, event_number(call));
    return {};
  });
  add("ReplaySpeed", [](App& app, const FunctionCall& call) -> Result<> {
    set_replay_speed(app, parse_replay_number(call.value, 1));
    return {};
  });
  // Registers one function for each name, such as ReplaySelectChannelAB. The closure keeps only a
  // pointer, which is enough because string literals last as long as the program.
  for (const char* choice : {"A", "B", "AB", "C", "D", "All"}) {
    add(std::string("ReplaySelectChannel") + choice, [choice](App& app, const FunctionCall&) -> Result<> {
      select_replay_channel(app, choice);
      return {};
    });
  }
  play("ReplayPlayLastEvent", [speed](const ChannelPtr& screen, const FunctionCall& call) {
    // Names no event; fields left out here keep the defaults of the order.
    return play_replay(screen, {.speed = speed(call)});
  });
  play("ReplayPlayLastEventToPreview", [speed](const ChannelPtr& screen, const FunctionCall& call) {
    return play_replay(screen, {.speed = speed(call), .to_program = false, .back = false});
  });
  play("ReplayPlayAllAngles", [](const ChannelPtr& screen, const FunctionCall& call) {
    return play_replay_angles(screen, event_number(call), 0.5, true, true);
  });
  play("ReplayPlayNext", [](const ChannelPtr& screen, const FunctionCall&) { return play_next_replay_event(screen); });
  // Two rounds, one for the highlights and one for all events. Each adds a function that plays on
  // a screen and one that exports, which needs none.
  for (const bool highlights : {true, false}) {
    play(highlights ? "ReplayPlayHighlights" : "ReplayPlayAllEvents",
         [speed, highlights](const ChannelPtr& screen, const FunctionCall& call) {
           return play_replay_queue(screen, collect_replay_events(highlights, {}), speed(call), true, true);
         });
    add(highlights ? "ReplayExportHighlights" : "ReplayExportAllEvents", [highlights](App& app, const FunctionCall& call) {
      return export_replay_highlights(app, collect_replay_events(highlights, {}), parse_replay_number(call.value, 1));
    });
  }
}

}  // namespace

double parse_replay_number(std::string_view text, double usual) {
  const auto number = read_decimal(text);
  // Only numbers above zero count: "1.5" gives 1.5, while "0", "-2" and "abc" give the usual
  // value.
  return number && *number > 0 ? *number : usual;
}

void add_replay_commands(App& app) {
  const auto add = command_adder(app);
  add("replay_cmd", replay_cmd);
  add("replay_get", [](App& app, const CommandArgs&) -> Result<CommandAnswer> { return run_replay_get(app); });
  add("live_delay", [](App&, const CommandArgs& args) -> Result<CommandAnswer> {
    note_live_delay(TRY(args.get<double>("seconds")));
    return Json();
  });
  add_replay_functions(app);
  // Asked anew each time, so the names tell the state at that moment. The buffer is asked before
  // the replay state is locked.
  add_running([&app]() -> std::vector<std::string> {
    std::vector<std::string> names;
    if (is_replay_running(app)) names.emplace_back(tr("the replay buffer", "bộ đệm replay"));
    const auto state = replay_state().lock();
    // A star alone is not enough: once its event has been exported, nothing is lost.
    const auto is_missing = [](const ReplayEvent& event) { return event.star && !event.exported; };
    // A running export is named instead of the highlights still to be exported, not beside them.
    if (state->exported && state->exported->running) {
      names.emplace_back(tr("the export of highlights", "đang xuất highlight"));
    } else if (std::ranges::any_of(state->events, is_missing)) {
      names.emplace_back(tr("highlights that are not exported yet", "highlight chưa xuất"));  // they end with the program
    }
    return names;
  });
  // The angles are inputs of the show.
  app.shared->on_show_changed.push_back([&app] {
    // The change waits for the buffer's mutex and may start the pipeline anew, so it goes through
    // run_blocking. The test here only spares needless work; follow_replay_settings asks again
    // with the lock held.
    if (is_replay_running(app)) run_blocking([&app] { follow_replay_settings(app); });
  });
}

}  // namespace zuno
