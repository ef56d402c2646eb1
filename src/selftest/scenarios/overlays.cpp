// Pictures laid over Program.

#include "output/overlays.h"
#include "engine/video_reports.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

// Tells real transparency from a mere picture on top: the disc must cover the middle while red and
// green still show at the sides.
static Result<> overlay(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"selftest_red_green.png", "selftest_transparent.png"}));
  TRY(show_on_program(step, cues[0]));
  TRY(overlay_on(step, 1, cues[1]));
  // A blue disc; around it Program shows through.
  constexpr Region disc{45, 40, 55, 60}, left{5, 5, 20, 95}, right{80, 5, 95, 95};
  // All three areas have to fit at once. Blue alone would also pass with an opaque overlay, and
  // red with green would pass with none. The sides stop at 20 and begin at 80 per cent, well away
  // from the disc.
  const auto laid_over = [&](const Picture& seen) {
    return is_blue(seen.average(disc)) && is_red(seen.average(left)) && is_green(seen.average(right));
  };
  const Picture seen = TRY(see_still_program(step, "ovl.png", laid_over));
  step.check(laid_over(seen), "lop phu trong suot: giua {}, trai {}, phai {}", shown(seen.average(disc)),
             shown(seen.average(left)), shown(seen.average(right)));
  return {};
}

// The overlay is itself an input with a layer on it. Program holds the transparent picture, so the
// red looked for in the background has to come from the overlay's own input, and the photo from
// its layer.
static Result<> overlay_with_layers(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"selftest_red_green.png", "heavy_photo.jpg", "selftest_transparent.png"}));
  TRY(show_on_program(step, cues[2]));
  LayerCfg photo{cues[1]->id, {}};
  photo.layout.zoom = 0.3f;
  photo.layout.x = photo.layout.y = 0.7f;
  // The layer is saved before the overlay goes on, so the first picture of the overlay should
  // already contain it.
  TRY(command(step, "cue_layers_save", {{"id", cues[0]->id.text()}, {"layers", Json::Array{record_to_json(photo)}}}));
  TRY(overlay_on(step, 1, cues[0]));

  constexpr Region background{10, 20, 25, 40}, layer{80, 80, 95, 95};
  const auto both_seen = [&](const Picture& seen) {
    const auto colour = seen.average(layer);
    // The photo has no single colour to compare with. It is enough that the area is bright and
    // neither red nor green, as the bare input would be there.
    return is_red(seen.average(background)) && brightness(colour) > 100 && !is_red(colour) && !is_green(colour);
  };
  const Picture seen = TRY(see_still_program(step, "overlay_layers.jpg", both_seen));
  step.check(both_seen(seen), "overlay input co lop: nen do {}, vung PIP (anh) {}", shown(seen.average(background)),
             shown(seen.average(layer)));
  overlay_off(step, 1);
  return {};
}

static Result<> overlay_transition(Step& step) {
  place_output(step);
  // Black below and red above make each point of the screen tell plainly whether the overlay has
  // reached it.
  const CuePtr black = TRY(add_colour(step, "#000000", "Den")), red = TRY(add_colour(step, "#e11d48", "Do"));
  TRY(show_on_program(step, black));
  TRY(see_program(step, "start.jpg", [](const Picture& seen) { return brightness(seen.average({})) < 30; }));
  // What is on when the page of the overlays opens stands there at once.
  const std::string page = window_label("overlay", *get_channel(step.app, 0));
  // The page counts as ready once its script has defined slots; an evaluation that fails reads as
  // not yet.
  wait_until(
      [&] { return evaluate_script(page, "typeof slots === 'object'").value_or(Json()).bool_or(false); }, 20s);
  TRY(command(step, "overlay_fx_set", {{"fx", Json::Array{record_to_json(OverlayFx{"slide", 3000})}}}));

  // It slides in from the left: on its way only that side is covered.
  const auto left = [](const Picture& seen) { return is_red(Rgb(seen.at(100, 360))); };
  const auto right = [](const Picture& seen) { return is_red(Rgb(seen.at(1200, 360))); };
  {
    // Has to exist before the overlay goes on, or the slide could be over before anyone looks. It
    // lives to the end of this block, and only after that is the finished picture awaited.
    const HeldTransition slide(page, 0.1);
    TRY(overlay_on(step, 1, red));
    const Picture middle = TRY(see_program(step, "mid.jpg", [&](const Picture& seen) { return left(seen) && !right(seen); }, 15s));
    // The 3000 is read back from the transition, which shows that the length set by the command
    // reached it.
    step.check(left(middle) && !right(middle) && slide.ms() == 3000, "giua chung: trai do {}, phai do {}; hieu ung {} ms", left(middle),
               right(middle), slide.ms());
  }
  // The right side is covered last, so red there means the slide is complete.
  const Picture end = TRY(see_program(step, "end.jpg", right));
  step.check(right(end), "xong: phai do {}", right(end));

  in_console("void openOverlayFx()");
  const bool open = wait_for_console("document.getElementById('dlgOvlFx').open");
  step.check(open && photograph_console(step, "dialog.jpg"), "hop thoai: {}", open);
  return {};
}

Scenarios overlays_scenarios() {
  static constexpr Scenario all[] = {
      {"ovl", "Overlay", overlay},
      {"ofx", "Hieu ung kenh overlay", overlay_transition},
      {"ovllayers", "Overlay nhieu lop", overlay_with_layers},
  };
  return all;
}

}  // namespace zuno::scenario
