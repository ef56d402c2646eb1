// A design from the web: prepared for the audience before it is seen.

#include <thread>

#include "output/design_preparation.h"
#include "output/output_windows.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// What stands on the slides comes first.
std::string page_counter(const Json& state) {
  // The counter is the last entry of `pos`. A missing list, an empty one or an entry that is not
  // text gives "-", which none of the checks on page 1 or 3 accepts.
  const Json::Array* counters = state["pos"].as_array();
  return counters && !counters->empty() ? counters->back().text_or("-") : "-";
}

// Red on the left half and green on the right. The strips left out at the edges and around the
// middle keep blurred borders from spoiling the averages.
bool is_test_picture(const Picture& seen) { return is_red(seen.average({2, 20, 48, 80})) && is_green(seen.average({52, 20, 98, 80})); }

// The audience keeps the test picture until the design's first page, which has this colour, is there.
Result<bool> follows_picture(Step& step, std::string_view file, Rgb colour) {
  // Set by any look that shows neither the test picture nor the first page, and never cleared: one
  // wrong picture on the way fails the result even if the right page follows.
  bool early = false;
  const auto is_first_page = [&](const Picture& seen) {
    // Only the left and right edges are measured, so whatever stands in the middle of the page
    // does not matter.
    const bool there = is_near(seen.average({2, 2, 20, 98}), colour) && is_near(seen.average({80, 2, 98, 98}), colour);
    // The exchange runs only for a wrong picture and gives back the old value, so just the first
    // of them is kept as evidence.
    if (!there && !is_test_picture(seen) && !std::exchange(early, true)) keep_picture(step, "early_" + std::string(file), seen);
    return there;
  };
  const bool came = is_first_page(TRY(see_program(step, file, is_first_page, 20s)));
  return came && !early;
}

// A design that the operator loads while another one is still being prepared, taken before it is ready itself. Then both
// on two screens at once.
Result<> two_designs(Step& step, const CuePtr& picture, const CuePtr& first, const CuePtr& second) {
  // The colours are those of the designs behind the links: page 1 of the first, then pages 1 and 2
  // of the second. Other designs cannot pass.
  constexpr Rgb first_colour{170, 0, 0}, second_colour{170, 170, 0}, next_colour{0, 170, 170};
  TRY(show_on_program(step, picture));
  TRY(preview(step, first));
  std::this_thread::sleep_for(1s);  // its preparation has begun
  TRY(preview(step, second));
  TRY(take(step));
  const bool alone = TRY(follows_picture(step, "m1_second.png", second_colour));
  TRY(press(step, Action::NextStep));
  const auto is_next = [&](const Picture& seen) { return is_near(seen.average({2, 2, 20, 98}), next_colour); };
  TRY(see_program(step, "m2_next.png", is_next, 5s));
  std::this_thread::sleep_for(3s);  // long enough for keys that were meant for the first one
  const bool stays = is_next(TRY(see_program(step, "m3_later.png")));
  step.check(alone && stays, "Thiet ke khac duoc nap trong luc dang chuan bi: trang 1 {}, Next o lai trang 2 {}", alone, stays);

  TRY(show_on_program(step, picture));
  // Side by side with a gap of 20 pixels: the first ends at 820, the second begins at 840. Both
  // are 16:9.
  TRY(place_two_outputs(step, {20, 160, 800, 450}, {840, 160, 800, 450}));
  TRY(see_program(step, "t0_first.png", is_test_picture));  // the design before it has left the air
  {
    // While this object lives, the steps go to the second screen. The block ends its life, so the
    // preview and take after it reach the first screen again.
    const OnScreen on_second(step, 1);
    TRY(show_on_program(step, picture));
    TRY(see_program(step, "t0_second.png", is_test_picture));
    TRY(preview(step, second));
    TRY(take(step));
  }
  TRY(preview(step, first));
  TRY(take(step));
  const bool on_first = TRY(follows_picture(step, "t1_first.png", first_colour));
  // From here to the end of the function the looks go to the second screen, so everything about
  // the first must come before.
  const OnScreen on_second(step, 1);
  const bool on_other = TRY(follows_picture(step, "t1_second.png", second_colour));
  step.check(on_first && on_other, "Hai man chieu cung luc: {} {}", on_first, on_other);
  return {};
}

}  // namespace

Result<> canva(Step& step) {
  step.quoted_log = {"Canva"};
  place_output(step);
  const CuePtr picture = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  TRY(show_on_program(step, picture));
  TRY(see_program(step, "c_before.png", is_test_picture));

  const std::string& link = step.arguments[0];
  TRY(command(step, "add_sources", {{"paths", Json::Array{link}}}));
  // The new design is taken to be the last cue, so nothing else may add a cue in between.
  const CuePtr design = step.app.shared->cues().back();
  step.note("Link: {}", link);
  step.note("Trình chiếu: {}", design->source);
  TRY(preview(step, design));
  // Started before the take, so the times in the report include the command itself.
  const auto start = Clock::now();
  TRY(take(step));

  const auto passed = [&] { return std::chrono::duration<double>(Clock::now() - start).count(); };
  const ChannelPtr screen = get_channel(step.app, 0);
  // A state that cannot be read becomes an empty value: the counter then shows "-" and the page
  // counts as not full screen.
  const auto read_page = [&] { return parse_json(read_canva_page_state(*screen)).value_or(Json()); };
  std::string seen_over_time;
  bool early = false, ready = false;
  // At least 12 rounds even if the design is there sooner, to see whether it stays; then on for as
  // long as it is not ready, up to 60 rounds.
  for (int second = 0; second < 12 || (!ready && second < 60); ++second) {
    std::this_thread::sleep_for(1s);
    // The picture first: a page that is ready a moment later tells nothing about it.
    const Picture seen = TRY(see_program(step, fmt::format("c{:02}_{}s.png", second, second + 1), {}, 1s));
    const Json page = read_page();
    const bool full = page["fullscreen"].bool_or(false);
    step.note("{:.1f}s: trang {}{}", passed(), page_counter(page), full ? " (toàn màn hình)" : "");
    const bool old_picture = is_test_picture(seen);
    seen_over_time += fmt::format("{}{:.1f}s:{}", second ? ", " : "", passed(), old_picture ? "anh cu" : "khac");
    // Early means that the picture has gone while the page itself says it is not full screen. A
    // state without that entry proves nothing and is not counted.
    early = early || (!old_picture && page["fullscreen"] == Json(false));
    // The space after the 1 keeps page 10 or 12 from passing as the first.
    ready = ready || (!old_picture && full && page_counter(page).starts_with("1 "));
  }
  step.check(!early && ready, "Màn chiếu từng giây sau TAKE Canva: {}", seen_over_time);
  step.note("Trang Canva sau 12 s: {}", read_page().dump());

  Picture before = TRY(see_program(step, "n0_first.png"));
  bool turned = true;
  for (const std::string_view file : {"n1_after_next.png", "n2_after_next2.png"}) {
    TRY(press(step, Action::NextStep));
    // Compared with the page before this press, not with the first one, so `before` moves along
    // after each turn.
    const auto is_next = [&](const Picture& seen) { return seen.difference(before) > 10; };
    Picture seen = TRY(see_program(step, file, is_next));
    turned = turned && is_next(seen);
    before = std::move(seen);
  }
  const std::string counter = page_counter(read_page());
  // Page 1 and two presses make page 3. A press that was lost or counted twice shows here even if
  // the picture did change.
  step.check(turned && counter.starts_with("3 "), "Trang Canva sau 2 lần Next: {}", counter);
  // The part with two designs runs only when a second link was given.
  if (step.arguments.size() < 2) return {};
  TRY(command(step, "add_sources", {{"paths", Json::Array{step.arguments[1]}}}));
  return two_designs(step, picture, design, step.app.shared->cues().back());
}

Scenarios designs_scenarios() {
  static constexpr Scenario all[] = {{"canva", "Canva", canva, 1}};
  return all;
}

}  // namespace zuno::scenario
