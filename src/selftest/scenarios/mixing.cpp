// Inputs that show what the program has already: another screen's Program, and a second copy of an input.

#include <cmath>
#include <thread>

#include "commands/stream_inputs.h"
#include "live/live_inputs.h"
#include "model/cue_new.h"
#include "model/live_key.h"
#include "output/channels.h"
#include "platform/sockets.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

std::string shown_status(const LiveInputStatus& status) { return fmt::format("({}, {})", shown(status.text), status.receiving); }

// Compares the whole source string and takes the first match in the show's order. No match is an
// error that names the source, so a caller's TRY ends the scenario there.
Result<CuePtr> find_by_source(Step& step, std::string_view source) {
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (cue->source == source) return cue;
  }
  return fail(fmt::format("cue {}", source));
}

// Program keeps the photo throughout, while the input that captures it goes to Preview alone. The
// captured screen thus has a picture of its own, apart from the input under test.
Result<> captured_output(Step& step) {
  place_output(step);
  const std::string address = "desk://output/1";
  std::optional<std::string> name;
  const Json sources = TRY(command(step, "screen_sources"));
  for (const Json& source : *sources.as_array()) {
    // The first matching address wins. An entry that matches but has no name still sets name, to
    // an empty string, and so counts as found.
    if (!name && source["url"].text_or("") == address) name = source["name"].text_or("");
  }
  step.check(name.has_value(), "nguon Mix trong danh sach: {}", shown(name));

  TRY(show_on_program(step, TRY(add_inputs(step, {"heavy_photo.jpg"}))[0]));
  TRY(add_stream_cue(step.app, address, "Mix 1"));
  const CuePtr mix = TRY(find_by_source(step, address));
  TRY(preview(step, mix));
  const auto begun = Clock::now();
  LiveInputStatus status;
  // The predicate stores every reading in status, so after the wait it holds the last one, whether
  // the stream came or the 10 s ran out. The check below judges that reading, not the wait's
  // result.
  wait_until([&] { return (status = get_live_input_status(live_key(*mix))).receiving; }, 10s);
  step.check(status.receiving && status.text.contains("Zuno screen 1"), "trang thai luong: {} sau {:.1f} s",
             shown_status(status), std::chrono::duration<double>(Clock::now() - begun).count());
  // A readyState of 2 means the video has a frame to draw. The result is not used: the wait just
  // keeps the photograph from being taken too early, and after 10 s it is taken anyway.
  wait_for_console("document.querySelector('#pvwScreen video')?.readyState >= 2", 10s);
  step.note("cua so dieu khien (Preview = Mix): {}", photograph_console(step, "main.jpg"));
  return {};
}

Result<> mixed_screen(Step& step) {
  TRY(place_two_outputs(step, {320, 160, 960, 540}, {1340, 160, 480, 270}));

  const CuePtr picture = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  // Both commands must carry the same ch, and in this order: the picture goes into Preview first,
  // then Take brings it to Program, where the mix input picks it up.
  TRY(command(step, "select_preview", {{"ch", 1}, {"id", picture->id.text()}}));
  TRY(command(step, "command", {{"ch", 1}, {"cmd", "Take"}}));
  TRY(add_stream_cue(step.app, "mix:1", "Mix 2"));
  const CuePtr mix = TRY(find_by_source(step, "mix:1"));
  TRY(show_on_program(step, mix));

  // Both areas keep clear of the middle, where red and green meet: in a picture 1280 wide, left
  // covers about 128 to 512 and right about 768 to 1152.
  const auto left = [](const Picture& seen) { return seen.average({10, 30, 40, 70}); };
  const auto right = [](const Picture& seen) { return seen.average({60, 30, 90, 70}); };
  const auto is_good = [&](const Picture& seen) { return is_red(left(seen)) && is_green(right(seen)); };
  const Picture seen = TRY(see_program(step, "mix_program.jpg", is_good));
  const LiveInputStatus status = get_live_input_status(live_key(*mix));
  step.check(is_good(seen) && status.receiving, "man 1 Program = Mix 2: trai {}, phai {}; trang thai {}", shown(left(seen)),
             shown(right(seen)), shown_status(status));
  return {};
}

// First a camera and its virtual copy stand side by side, the copy on Program with its own zoom
// and the original in Preview. Then a network input and its twin must yield one stream.
Result<> virtual_input(Step& step) {
  place_output(step);
  CameraCfg settings;
  settings.width = 1280;
  settings.height = 720;
  settings.fps = 30;
  const auto camera = std::make_shared<const Cue>(TRY(new_cue_with_source("Cam V", settings, "")));
  // The lock lasts for this statement only, so it is released before the show is saved and
  // announced. The console needs that announcement to know the camera it is asked to copy.
  step.app.shared->show.lock()->cues.push_back(camera);
  step.app.shared->autosave_and_emit_show();
  // The trailing 0 becomes the script's value in place of whatever invoke returns. The new cue is
  // therefore found by polling the show for its virtual_of.
  in_console(fmt::format("invoke('cue_virtual', {{id: '{}'}}), 0", camera->id.text()));
  CuePtr copy;
  wait_until([&] {
    for (const CuePtr& cue : step.app.shared->cues()) {
      if (cue->opts.virtual_of == camera->id) copy = cue;
    }
    return copy != nullptr;
  }, 10s);
  if (!copy) return fail("virtual cue");
  step.note("tao Virtual Input: {} (cua {})", shown(copy->display_name), camera->display_name);
  // Just the copy gets the zoom, so a picture twice as wide on Program can come only from the
  // copy's own layout.
  copy = TRY(edit_input(step, copy, [](Cue& cue) { cue.layout = InputLayout{.zoom = 2}; }));

  TRY(show_on_program(step, copy));
  TRY(preview(step, camera));
  const auto centre = [](const Picture& seen) { return seen.average({30, 30, 70, 70}); };
  const auto is_picture = [&](const Picture& seen) { return brightness(centre(seen)) > 60; };
  const Picture seen = TRY(see_program(step, "virtual_program.jpg", is_picture));
  // The widest video counts, measured against the window: 2560 in a window 1280 wide gives 2. A
  // failed script reads as 0, which misses the 2 by far more than the 0.1 allowed.
  constexpr std::string_view size_of_camera =
      "Math.max(...[...document.querySelectorAll('video')].map((video) => video.getBoundingClientRect().width)) / innerWidth";
  const Json size = evaluate_script(window_label("program", *get_channel(step.app, 0)), size_of_camera).value_or(Json());
  const bool enlarged = std::abs(size.number_or(0) - 2) < 0.1;
  const ChannelSnapshot state = TRY(read_channel(step));
  const bool on_program = state.program && state.program->cue->id == copy->id;
  const bool in_preview = state.preview && state.preview->cue->id == camera->id;
  step.check(on_program && in_preview && enlarged && is_picture(seen),
             "Program = Virtual (zoom 2x) {}, rong {:.1f} khung, Preview = camera goc {}; giua khung {}", on_program,
             size.number_or(0), in_preview, shown(centre(seen)));

  // Port 0 lets the system pick a free port, and only its number is kept. Nothing sends to it: the
  // check below is about sharing a stream, not about a picture.
  const uint16_t port = TRY(bind_udp("127.0.0.1", 0))->local().port();
  const Cue network = TRY(new_stream_cue(fmt::format("udp://127.0.0.1:{}", port), "Net V"));
  // The twin differs from the original in its id and virtual_of alone; the address is the same.
  Cue twin = network;
  twin.id = TRY(new_uuid());
  twin.opts.virtual_of = network.id;
  const auto first = start_live_input(step.app, network), second = start_live_input(step.app, twin);
  // Both starts must succeed before their values are compared, so two failures do not pass as the
  // same stream.
  const bool is_same = first && second && *first == *second;
  step.check(is_same, "input mang + Virtual: cung luong {}", is_same);
  return {};
}

}  // namespace

Scenarios mixing_scenarios() {
  static constexpr Scenario all[] = {{"mix", "Mix input", captured_output},
                                     {"mixin", "Input Mix", mixed_screen},
                                     {"virtual", "Virtual Input", virtual_input}};
  return all;
}

}  // namespace zuno::scenario
