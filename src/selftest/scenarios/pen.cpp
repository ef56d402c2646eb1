// The pen over Program, from the console and on the output itself.

#include <thread>

#include "output/output_windows.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "titles/ink.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Fractions of the picture, from 0 to 1, so a line does not depend on the size of the output.
struct Point {
  float x, y;
};

// Sends one whole stroke. The loop starts at 1, as the starting point went out with down, and its
// last step lands exactly on the end: with 2 moves from 0.3 to 0.5 the pen passes 0.4 and 0.5.
void draw_line(Step& step, Point from, Point to, int moves) {
  send_ink_pointer(step.app, "down", from.x, from.y);
  for (int i = 1; i <= moves; ++i) {
    const float part = static_cast<float>(i) / static_cast<float>(moves);
    send_ink_pointer(step.app, "move", from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part);
  }
  send_ink_pointer(step.app, "up", to.x, to.y);
}

// Compares the total number of strokes, not the newly added ones, so each caller has to count
// those still there from before.
bool has_strokes(Step& step, uint64_t count) {
  return wait_until([&] { return ink_strokes(step.app) == count; }, 5s);
}

// The pen's #ef4444 is (239, 68, 68). The limits leave 58 levels of room in red and 21 in the
// others, for smooth edges and a lossy picture.
bool is_pen_red(Rgb colour) {
  const auto [r, g, b] = colour;
  return r >= 181 && g <= 89 && b <= 89;
}

// Empty if the engine gives no state or nothing is on Program, so a missing page is never taken
// for page 0.
std::optional<uint32_t> program_page(Step& step) {
  const auto state = step.app.engine->query(first_screen(step));
  if (!state || !state->program) return std::nullopt;
  return state->program->info.item_index;
}

}  // namespace

Result<> pen(Step& step) {
  place_output(step);
  TRY(show_on_program(step, TRY(add_inputs(step, {"anim_test.pdf"}))[0]));

  apply_ink_state(step.app, {true, "pen", "#ef4444", 8, true});
  const std::string overlay = window_label("overlay", *get_channel(step.app, 0));
  // Strokes are sent only after the overlay page reports the pen as on. Without that page nothing
  // below could be drawn, so the scenario ends here.
  if (!wait_until([&] { return evaluate_script(overlay, "typeof ink === 'object' && ink.on").value_or(Json()).bool_or(false); }, 30s)) {
    return fail("overlay");
  }
  draw_line(step, {0.2f, 0.2f}, {0.8f, 0.8f}, 30);
  apply_ink_state(step.app, {true, "marker", "#facc15", 4, true});
  draw_line(step, {0.15f, 0.9f}, {0.85f, 0.9f}, 20);
  // The diagonal runs from 0.2 to 0.8. Its middle is 0.5, near pixel (639, 359); a quarter of the
  // way is 0.2 + 0.6 / 4 = 0.35, which is 448 by 252 in a picture of 1280 by 720. The marker's
  // line at 0.9 touches neither point.
  const auto line_seen = [](const Picture& seen) { return is_pen_red(seen.at(639, 359)) && is_pen_red(seen.at(447, 251)); };
  const bool two = has_strokes(step, 2);
  const Picture drawn = TRY(see_program(step, "drawn.jpg", line_seen, 5s));
  const auto before = program_page(step);
  step.check(two && line_seen(drawn), "net do cheo: diem giua {}, 1/4 {}; so net {}; trang {}", shown(Rgb(drawn.at(639, 359))),
             shown(Rgb(drawn.at(447, 251))), ink_strokes(step.app), shown(before));

  // With a real mouse on the output's own window.
  apply_ink_state(step.app, {true, "pen", "#22c55e", 6, true});
  const double width = evaluate_script(overlay, "innerWidth").value_or(Json()).number_or(0);
  const double height = evaluate_script(overlay, "innerHeight").value_or(Json()).number_or(0);
  send_mouse(overlay, MouseEvent::Press, width * 0.1, height * 0.5, true);
  for (int i = 1; i <= 20; ++i) {
    // Goes from 0.1 to 0.4 of the width: step 10 is at 0.25 and step 20 at 0.4, where the button
    // is released. The pauses spread the stroke over some 0.4 s, as a hand would.
    send_mouse(overlay, MouseEvent::Move, width * (0.1 + 0.3 * i / 20), height * 0.5, true);
    std::this_thread::sleep_for(20ms);
  }
  send_mouse(overlay, MouseEvent::Release, width * 0.4, height * 0.5, false);
  const bool three = has_strokes(step, 3);
  step.check(three, "ve thang tren cua so overlay: so net {}", ink_strokes(step.app));

  // The key goes to the console while the pen is on. It must still turn the page, and the strokes
  // drawn on the old page must go with it.
  in_console("document.dispatchEvent(new KeyboardEvent('keydown',{key:'PageDown',code:'PageDown',bubbles:true}))");
  const bool cleared = wait_until([&] { return ink_strokes(step.app) == 0; }, 10s);
  const auto after = program_page(step);
  // before is tested ahead of being read; an empty after never equals a number, so a lost page
  // fails the check.
  step.check(cleared && before && after == *before + 1, "dang bat but, bam PageDown: trang {} -> {}; net con lai {}", shown(before),
             shown(after), ink_strokes(step.app));

  apply_ink_state(step.app, {true, "laser", "#ef4444", 4, true});
  send_ink_pointer(step.app, "hover", 0.6f, 0.4f);
  const auto is_lit = [](const Picture& seen) { return std::get<0>(seen.at(792, 301)) >= 201; };
  // This test also acts: each look first sends the pointer again. The check after it uses is_lit
  // alone and sends nothing more.
  const auto points = [&](const Picture& seen) {
    send_ink_pointer(step.app, "hover", 0.62f, 0.42f);  // a point that rests goes out
    return is_lit(seen);
  };
  const Picture pointed = TRY(see_program(step, "laser.jpg", points, 10s));
  step.check(is_lit(pointed), "laser: diem {}", shown(Rgb(pointed.at(792, 301))));

  apply_ink_state(step.app, {true, "pen", "#3b82f6", 6, true});
  draw_line(step, {0.3f, 0.3f}, {0.5f, 0.3f}, 2);
  const bool one = has_strokes(step, 1);
  // Switching the pen off must not remove what is drawn: the ink stays active as long as the
  // stroke is there and ends only after clear.
  apply_ink_state(step.app, {false, "pen", "#3b82f6", 6, true});
  const bool stays = is_ink_active();
  TRY(run_ink_command(step.app, "clear"));
  const bool goes = wait_until([] { return !is_ink_active(); }, 5s);
  step.check(one && stays && goes, "tat but con net: van hien {}; xoa het: con hien {}", stays, !goes);

  // The sample is optional. Without it the scenario leaves a note and goes on, and nothing fails.
  if (!std::filesystem::exists(step.samples / "anim_test.pptx")) {
    step.note("khong co tep PowerPoint mau");
  } else {
    const CuePtr show = TRY(add_inputs(step, {"anim_test.pptx"}))[0];
    // The error of the first attempt is dropped; the second decides.
    if (!show_on_program(step, show)) TRY(show_on_program(step, show));  // a busy machine needs long to start the office
    apply_ink_state(step.app, {true, "pen", "#ef4444", 10, true});
    // The other diagonal passes through the middle as well, so the same centre pixel proves the
    // stroke.
    draw_line(step, {0.1f, 0.9f}, {0.9f, 0.1f}, 30);
    const auto crossed = [](const Picture& seen) { return is_pen_red(seen.at(639, 359)); };
    const Picture slide = TRY(see_program(step, "powerpoint.jpg", crossed, 10s));
    step.check(crossed(slide), "ve tren slide PowerPoint: diem giua net {}", shown(Rgb(slide.at(639, 359))));
    TRY(run_ink_command(step.app, "clear"));
  }

  apply_ink_state(step.app, {true, "pen", "#ef4444", 4, true});
  const bool bar = wait_for_console("!document.getElementById('penBar').hidden", 5s);
  step.check(photograph_console(step, "ui.jpg") && bar, "giao dien (thanh but): {}", bar);
  // The default state puts away the pen that was on for the photograph.
  apply_ink_state(step.app, {});
  return {};
}

Scenarios pen_scenarios() {
  static constexpr Scenario all[] = {{"pen", "But chi", pen}};
  return all;
}

}  // namespace zuno::scenario
