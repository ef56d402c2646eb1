/*
 * Registers the functions, called by name, that steer a screen's Preview and Program. Most find
 * the screen with screen_of and send the engine a request, so success means that the request was
 * sent, not that the engine has carried it out. Inputs, values and the screen are checked before
 * anything is sent, so a failed check changes nothing. Fading to black and the snapshot work on
 * the screen itself instead, and stepping through the inputs first reads the present state to find
 * its target.
 */
#include <fmt/format.h>

#include <cerrno>
#include <cmath>
#include <fstream>
#include <set>

#include "base/guarded.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"
#include "cast/recording_plan.h"
#include "commands/functions.h"
#include "commands/show_state.h"
#include "containers/file_names.h"
#include "containers/recording_files.h"
#include "engine/requests.h"
#include "output/curtain.h"
#include "output/output_capture.h"

// What drives Preview and Program: transitions, inputs taken directly, steps, the transport of a video.

namespace zuno {
namespace {

void add_transitions(App& app) {
  for (const auto& [name, transition] : transition_functions()) {
    // The transition is captured by value because the loop's variables are gone when the function
    // is called. The app is held by reference and must outlive the registered functions.
    app.functions.add(name, [&app, transition](const FunctionCall& call) -> Result<> {
      const ChannelPtr screen = TRY(screen_of(app, call));
      app.engine->send(request::ProgramCommand{screen->window_number, Action::Take, transition});
      return {};
    });
  }
}

void add_direct_takes(App& app) {
  for (const auto& [name, transition] : direct_take_functions()) {
    app.functions.add(name, [&app, transition](const FunctionCall& call) -> Result<> {
      // An input that cannot be found ends the call here, before the screen is looked up.
      CuePtr cue = TRY(require_input_cue(app, call.input));
      const ChannelPtr screen = TRY(screen_of(app, call));
      app.engine->send(request::TakeCue{screen->window_number, std::move(cue), transition});
      return {};
    });
  }
}

void add_program_actions(App& app) {
  // Several names share one action: NextPicture does the same as NextItem, and Restart the same as
  // PreviousStep.
  constexpr std::pair<std::string_view, Action> actions[] = {
      {"NextItem", Action::NextItem},     {"NextPicture", Action::NextItem},     {"PreviousItem", Action::PrevItem},
      {"PreviousPicture", Action::PrevItem}, {"NextStep", Action::NextStep},     {"PreviousStep", Action::PrevStep},
      {"PrevStep", Action::PrevStep},     {"Restart", Action::PrevStep},         {"PlayPause", Action::PlayPause},
  };
  for (const auto& [name, action] : actions) {
    app.functions.add(name, [&app, action](const FunctionCall& call) -> Result<> {
      const ChannelPtr screen = TRY(screen_of(app, call));
      app.engine->send(request::ProgramCommand{screen->window_number, action});
      return {};
    });
  }
}

Result<> preview_input(App& app, const FunctionCall& call) {
  CuePtr cue = TRY(require_input_cue(app, call.input));
  const ChannelPtr screen = TRY(screen_of(app, call));
  app.engine->send(request::LoadPreview{std::move(cue), {}, screen->window_number});
  return {};
}

// The input after or before the one in Preview, round the list. Asked of the engine, so that two calls move by two.
Result<> preview_neighbour(App& app, const FunctionCall& call, bool forward) {
  const ChannelPtr screen = TRY(screen_of(app, call));
  const ShowState state = read_show_state(app, screen, Freshness::Answered);
  const size_t count = state.cues.size(), place = state.preview_number();
  // Must come before the arithmetic below: with no inputs, the remainder would divide by zero and
  // count - 1 would wrap round to a huge index.
  if (count == 0) return fail("no inputs");
  // The place counts from 1 and the index from 0, so the place itself is the index of the
  // following input. With 5 inputs, forward from place 2 gives index 2, the third input, and from
  // place 5 gives 0. Backward from place 2 gives 0, and from place 1 gives 4, the last. Place 0
  // leads to the first input going forward and to the last going backward.
  const size_t next = forward ? place % count : place >= 2 ? place - 2 : count - 1;
  app.engine->send(request::LoadPreview{state.cues[next], {}, screen->window_number});
  return {};
}

Result<> play(App& app, const FunctionCall& call, bool on) {
  const ChannelPtr screen = TRY(screen_of(app, call));
  app.engine->send(request::PlayProgram{screen->window_number, on});
  return {};
}

Result<> select_index(App& app, const FunctionCall& call) {
  const auto number = read_unsigned(call.value);
  if (!number) return fail("Value must be an item number");
  const ChannelPtr screen = TRY(screen_of(app, call));
  // Items count from 1, so a value of 0 asks for the first one.
  app.engine->send(request::ProgramGoto{screen->window_number, static_cast<uint32_t>(std::max<uint64_t>(*number, 1))});
  return {};
}

Result<> set_position(App& app, const FunctionCall& call) {
  const auto seconds = read_decimal(call.value);
  // Infinity is refused, but a negative number passes: -2.5 becomes 0 below and seeks to the
  // start.
  if (!seconds || std::isinf(*seconds)) return fail("Value must be seconds");
  const double position = *seconds > 0 ? *seconds : 0;  // not a number is the start, too
  const ChannelPtr screen = TRY(screen_of(app, call));
  app.engine->send(request::VideoControl{VideoSeek{position}, screen->window_number, true});
  return {};
}

Result<> loop(App& app, const FunctionCall& call, bool on) {
  const ChannelPtr screen = TRY(screen_of(app, call));
  app.engine->send(request::VideoControl{VideoLoop{on}, screen->window_number, true});
  return {};
}

Result<> fade_to_black(App& app, const FunctionCall& call) {
  const ChannelPtr screen = TRY(screen_of(app, call));
  // Any mode other than black turns black. The next call lifts the curtain altogether and doesn't
  // bring back the mode that was there before.
  const bool black = get_curtain_mode(*screen) == CurtainMode::Black;
  return set_curtain(*screen, black ? CurtainMode::None : CurtainMode::Black);
}

// Makes a file name without its extension, which choose_snapshot_file adds again. " a/b.jpg.jpg "
// becomes "a_b": the blanks and both endings go, and the slash is replaced, so the name cannot
// lead into another folder.
std::string snapshot_name(std::string_view wanted) {
  std::string_view name = trimmed(wanted);
  if (name.empty()) return expand_name_template("Zuno_snapshot_{date}_{time}", 1);
  while (name.ends_with(".jpg")) name.remove_suffix(4);
  std::string safe(name);
  for (char& each : safe) {
    if (std::string_view("/\\:*?\"<>|").contains(each) || each == '\0') each = '_';
  }
  return safe;
}

// A name asked for again replaces the picture taken before, and nothing else that lies there: not another's file, nor a
// picture of another day.
std::filesystem::path choose_snapshot_file(const std::filesystem::path& folder, const std::string& name) {
  static Guarded<std::set<std::filesystem::path>> written;  // since the start
  auto own = written.lock();
  std::filesystem::path file = folder / (name + ".jpg");
  std::error_code unreadable;
  // If a.jpg lies there from elsewhere, the first snapshot "a" goes to "a (2).jpg". The next one
  // passes a.jpg again, finds "a (2).jpg" among its own and reuses it. Links are not followed, so
  // one whose target is missing still counts as taken. A path whose status cannot be read counts
  // as free, which ends the loop instead of counting on.
  for (int number = 2; !own->contains(file) && std::filesystem::exists(std::filesystem::symlink_status(file, unreadable)); ++number) {
    file = folder / fmt::format("{} ({}).jpg", name, number);
  }
  own->insert(file);
  return file;
}

Result<> take_snapshot(App& app, const FunctionCall& call) {
  const ChannelPtr screen = TRY(screen_of(app, call));
  // Captured before the folder is reached, so a slow drive doesn't delay the moment that the
  // picture shows.
  const auto picture = capture_output_jpeg(*screen, 3840, 2160);
  if (!picture) return fail("Program is not visible (covered or not shown)");
  const std::filesystem::path folder = first_recording_folder(app);
  TRY(reach_folder(folder));
  const std::filesystem::path path = choose_snapshot_file(folder, snapshot_name(call.value));
  // Cleared so that a number left by an earlier call isn't reported as the reason. Streams need
  // not set it, hence EIO when it is still 0.
  errno = 0;
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(picture->data()), static_cast<std::streamsize>(picture->size()));
  // Closing writes out what is still buffered, so a full disk may show only now. The check has to
  // follow it, and it catches a failed open as well.
  file.close();
  if (!file) return std::unexpected(system_error(errno ? errno : EIO));
  log_info("zuno::remote", "{}", trf("Snapshot saved: {}", "Đã lưu ảnh chụp: {}", valid_utf8(path.filename().native())));
  return {};
}

}  // namespace

void add_program_functions(App& app) {
  add_transitions(app);
  add_direct_takes(app);
  add_program_actions(app);
  const auto add = function_adder(app);
  add("PreviewInput", preview_input);
  add("PreviewInputNext", [](App& app, const FunctionCall& call) { return preview_neighbour(app, call, true); });
  add("PreviewInputPrevious", [](App& app, const FunctionCall& call) { return preview_neighbour(app, call, false); });
  add("Play", [](App& app, const FunctionCall& call) { return play(app, call, true); });
  add("Pause", [](App& app, const FunctionCall& call) { return play(app, call, false); });
  add("SelectIndex", select_index);
  add("SetPosition", set_position);
  add("LoopOn", [](App& app, const FunctionCall& call) { return loop(app, call, true); });
  add("LoopOff", [](App& app, const FunctionCall& call) { return loop(app, call, false); });
  add("EndProgram", [](App& app, const FunctionCall& call) -> Result<> {
    const ChannelPtr screen = TRY(screen_of(app, call));
    app.engine->send(request::EndProgram{screen->window_number});
    return {};
  });
  add("FadeToBlack", fade_to_black);
  add("Snapshot", take_snapshot);
}

}  // namespace zuno
